import type { ToolPart } from '@shared/data/message'
import { useId } from 'react'
import { useTranslation } from 'react-i18next'

import { Button } from '@renderer/components/kit'

import { withDirectionMarks } from '../../code/directionMarks'
import { getToolLabel } from './describeCall'
import { useToolApproval } from './useToolApproval'

/** A tool waits until the user has seen what it is about to do. */
export function ToolApproval({ part, messageId }: { part: ToolPart; messageId: string }) {
  const { t } = useTranslation()
  const approval = useToolApproval(part, messageId)
  const titleId = useId()
  return (
    <section
      data-ui="chat.tool-approval"
      aria-labelledby={titleId}
      className="flex flex-col gap-2.5 rounded-lg border bg-card p-3 text-sm shadow-xs"
    >
      <h4 id={titleId} className="flex flex-wrap gap-x-2">
        <span className="font-medium">{t('message.tools.approval.title')}</span>
        <span className="min-w-0 wrap-anywhere text-muted-foreground">{getToolLabel(part)}</span>
      </h4>
      {part.input !== undefined && (
        <pre
          tabIndex={0}
          className="max-h-60 overflow-auto text-xs wrap-anywhere whitespace-pre-wrap text-muted-foreground select-text"
        >
          {withDirectionMarks(describeInput(part.input))}
        </pre>
      )}
      {approval && (
        <div className="flex gap-2">
          <Button size="sm" disabled={approval.isSubmitting} onClick={approval.confirm}>
            {t('message.tools.approval.allow')}
          </Button>
          <Button size="sm" variant="outline" disabled={approval.isSubmitting} onClick={approval.cancel}>
            {t('message.tools.approval.deny')}
          </Button>
        </div>
      )}
    </section>
  )
}

/** All of it: what isn't shown can't be consented to. */
const describeInput = (input: unknown): string =>
  typeof input === 'string' ? input : JSON.stringify(input, null, 2)
