import { LoaderIcon } from 'lucide-react'
import { type ReactNode, useEffect } from 'react'
import { useTranslation } from 'react-i18next'

import { cn, say, Scrollbar, type ScrollbarProps } from '@renderer/components/kit'

function Frame({ children }: { children: ReactNode }) {
  return (
    <div data-ui="file-preview.view" className="flex size-full min-h-0 flex-col overflow-hidden">
      {children}
    </div>
  )
}

function Content({ className, ...rest }: ScrollbarProps) {
  return (
    <Scrollbar
      data-testid="file-preview-content"
      data-select-all
      className={cn('flex min-h-0 flex-1 flex-col', className)}
      {...rest}
    />
  )
}

/** What all views of files stand in. */
export const FilePreviewLayout = { Frame, Content }

/** Before, whoever can't see hears what they have chosen. */
const WORTH_SAYING_MS = 1000

/** Says that something is on its way, unless it is there at once; for the middle of a box. */
export function PreviewLoading({ name }: { name: string }) {
  const { t } = useTranslation()
  const text = t('file_preview.loading')
  useEffect(() => {
    const timer = setTimeout(() => say(text), WORTH_SAYING_MS)
    return () => clearTimeout(timer)
  }, [text])
  return (
    <div
      data-ui={name}
      role="status"
      aria-live="off"
      className="flex flex-1 animate-[fade-in_150ms_150ms_backwards] items-center justify-center gap-2 text-sm text-muted-foreground"
    >
      <LoaderIcon aria-hidden size={16} className="animate-spin" />
      {text}
    </div>
  )
}

export function FilePreviewLoading() {
  return (
    <FilePreviewLayout.Frame>
      <FilePreviewLayout.Content>
        <PreviewLoading name="ui.file-preview-loading" />
      </FilePreviewLayout.Content>
    </FilePreviewLayout.Frame>
  )
}
