import { isToolUIPart } from '@shared/data/message'
import { useTranslation } from 'react-i18next'

import { Button } from '@renderer/components/kit'
import { useMessageParts, useMessagePartsScopeId } from '@renderer/components/message-list'

import { useToolApproval } from '../useToolApproval'

/** The answers to a call that waits, for who has opened it; it is asked in the composer's place, too. */
export function ToolApprovalButtons({ toolCallId }: { toolCallId: string }) {
  const { t } = useTranslation()
  const messageId = useMessagePartsScopeId() ?? ''
  const part = useMessageParts(messageId).find(
    (candidate) => isToolUIPart(candidate) && candidate.toolCallId === toolCallId,
  )
  const approval = useToolApproval(part, messageId)
  if (!approval) return null
  return (
    <div className="flex gap-2">
      <Button size="sm" disabled={approval.isSubmitting} onClick={approval.confirm}>
        {t('message.tools.approval.allow')}
      </Button>
      <Button size="sm" variant="outline" disabled={approval.isSubmitting} onClick={approval.cancel}>
        {t('message.tools.approval.deny')}
      </Button>
    </div>
  )
}
