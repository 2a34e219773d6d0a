import { EllipsisIcon } from 'lucide-react'
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'

import { formatFileSize } from '@renderer/i18n/formats'

import { truncateOutput } from '../toolOutputs'
import { ClickableFilePath } from './ClickableFilePath'

interface TruncatedProps {
  output: unknown
  /** Draws what there is room for. */
  children: (text: string) => ReactNode
}

/** The beginning of an output, and how much there is of it. */
export function Truncated({ output, children }: TruncatedProps) {
  const { data, isTruncated, originalLength, file } = truncateOutput(output)
  return (
    <>
      {children(data)}
      {isTruncated && <TruncatedIndicator originalLength={originalLength} file={file} />}
    </>
  )
}

function TruncatedIndicator({ originalLength, file }: { originalLength: number; file?: string }) {
  const { t } = useTranslation()
  const text = t('message.tools.truncated', { size: formatFileSize(originalLength) })
  return (
    <div
      data-ui="chat.truncated-indicator"
      className="mt-1 flex items-center gap-1.5 text-xs text-foreground-tertiary"
    >
      <EllipsisIcon size={14} aria-hidden />
      {file ? <ClickableFilePath path={file} displayName={text} /> : text}
    </div>
  )
}
