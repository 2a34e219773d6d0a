import { lazy, Suspense } from 'react'
import { useTranslation } from 'react-i18next'

import { Scrollbar } from '@renderer/components/kit'

const MarkdownPreview = lazy(() => import('./MarkdownPreview'))

interface MarkdownEditorProps {
  value: string
  onChange: (value: string) => void
  placeholder?: string
  height?: string
  autoFocus?: boolean
}

/** A text beside what it looks like. */
export function MarkdownEditor({
  value,
  onChange,
  placeholder = '请输入Markdown格式文本...',
  height = '300px',
  autoFocus = false,
}: MarkdownEditorProps) {
  const { t } = useTranslation()
  return (
    <div data-ui="ui.markdown-editor" className="flex overflow-hidden rounded-lg border" style={{ height }}>
      <textarea
        value={value}
        placeholder={placeholder}
        aria-label={placeholder}
        autoFocus={autoFocus}
        dir="auto"
        className="min-w-0 flex-1 resize-none border-r bg-field p-3 text-sm outline-none"
        onChange={(event) => onChange(event.target.value)}
      />
      <Scrollbar className="min-w-0 flex-1 px-3 text-sm">
        <div className="py-3">
          <Suspense>
            <MarkdownPreview text={value || t('settings.provider.notes.markdown_editor_default_value')} />
          </Suspense>
        </div>
      </Scrollbar>
    </div>
  )
}
