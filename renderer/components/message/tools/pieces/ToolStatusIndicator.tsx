import { TriangleAlertIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { cn, DotsLoader, Tooltip } from '@renderer/components/kit'
import { formatPercent } from '@renderer/i18n/formats'

import { isActiveStatus, type ToolStatus } from '../toolResponse'

const STATUSES: Record<ToolStatus, [textKey: string, colour: string]> = {
  streaming: ['message.tools.streaming', ''],
  invoking: ['message.tools.invoking', ''],
  pending: ['message.tools.invoking', ''],
  waiting: ['message.tools.pending', 'text-warning'],
  done: ['message.tools.completed', ''],
  cancelled: ['message.tools.cancelled', ''],
  // What never ran must not look as if it had been stopped half way.
  denied: ['message.tools.refused', ''],
  stopped: ['message.tools.stopped', ''],
  error: ['message.tools.error', 'text-destructive'],
}

interface ToolStatusIndicatorProps {
  status: ToolStatus
  /** Instead of the usual word. */
  text?: string
  hasError?: boolean
  /** Of a running call, from 0 to 1. */
  progress?: number
  /** Shown while the pointer rests on it. */
  errorText?: string
}

/** How a call is doing. */
export function ToolStatusIndicator({
  status,
  text,
  hasError = false,
  progress,
  errorText,
}: ToolStatusIndicatorProps) {
  const { t } = useTranslation()
  const isFailed = status === 'error' || (status === 'done' && hasError)
  const [textKey, colour] = STATUSES[isFailed ? 'error' : status]
  return (
    <Tooltip
      content={errorText}
      isDisabled={!isFailed || !errorText}
      delay={300}
      classNames={{ placeholder: 'z-1 shrink-0', content: 'max-w-96 whitespace-pre-wrap' }}
    >
      <span
        data-ui="chat.status-indicator"
        className={cn('flex items-center gap-1.5 text-xs text-foreground-tertiary', colour)}
      >
        {isFailed && <TriangleAlertIcon size={13} aria-hidden />}
        {text ?? t(textKey)}
        {status === 'invoking' && progress !== undefined && (
          <span className="tabular-nums">{formatPercent(progress)}</span>
        )}
        {isActiveStatus(status) && status !== 'waiting' && <DotsLoader size={3} speed={0.8} />}
      </span>
    </Tooltip>
  )
}
