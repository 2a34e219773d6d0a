import type { ToolPart } from '@shared/data/message'
import { WrenchIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { cn, DotsLoader } from '@renderer/components/kit'

import type { PartViewProps } from '../types'
import { getToolLabel, getToolStatusKey, getToolSubject, isToolActive } from './describeCall'
import { ToolApproval } from './ToolApproval'

/** What was called, with what, and how it ended. */
export function ToolPartView({ part, message, options: { settleActiveTools } }: PartViewProps<ToolPart>) {
  const { t } = useTranslation()
  if (part.state === 'approval-requested') return <ToolApproval part={part} messageId={message.id} />

  const isBusy = isToolActive(part) && !settleActiveTools
  const isFailed = part.state === 'output-error'
  return (
    <div data-ui="chat.tool-call" className="flex flex-col text-sm text-muted-foreground">
      <div className="flex min-h-6 min-w-0 items-center gap-2">
        <WrenchIcon size={14} aria-hidden className="shrink-0 text-icon" />
        <span className="shrink-0 text-foreground">{getToolLabel(part)}</span>
        <span className="min-w-0 truncate">{getToolSubject(part)}</span>
        <span
          className={cn(
            'flex shrink-0 items-center gap-1.5 text-xs text-foreground-tertiary',
            isFailed && 'text-destructive',
          )}
        >
          {t(getToolStatusKey(part, settleActiveTools))}
          {isBusy && <DotsLoader size={3} speed={0.8} />}
        </span>
      </div>
      {isFailed && part.errorText && (
        <p className="line-clamp-3 pl-5.5 text-xs wrap-anywhere select-text" title={part.errorText}>
          {part.errorText}
        </p>
      )}
    </div>
  )
}
