import { CopyIcon, XIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { Button } from '@renderer/components/kit'

/** More than two lines hold. */
const SHOWN_LENGTH = 400

export function ClipboardPreview({ text, onClear }: { text: string; onClear: () => void }) {
  const { t } = useTranslation()
  if (!text) return null
  return (
    <div
      data-ui="quick-assistant.clipboard-preview"
      className="mx-4 mt-3 flex items-start gap-2.5 rounded-md bg-muted px-3 py-2 text-sm"
    >
      <CopyIcon aria-hidden className="mt-0.5 size-4 shrink-0 text-icon" />
      <p className="line-clamp-2 min-w-0 flex-1 wrap-anywhere whitespace-pre-wrap">
        {text.slice(0, SHOWN_LENGTH)}
      </p>
      <Button
        variant="ghost"
        size="icon-sm"
        aria-label={t('common.close')}
        data-ui="quick-assistant.clipboard-preview.action.clear"
        onClick={onClear}
      >
        <XIcon aria-hidden />
      </Button>
    </div>
  )
}
