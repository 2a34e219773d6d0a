import { useTranslation } from 'react-i18next'

import type { ToolApprovalAnswer } from '@renderer/components/message-list'
import { useMcpAutoApproval } from '@renderer/components/message/tools/useMcpAutoApproval'
import { ToolCallPreview } from '@renderer/components/message/tools/ToolCallPreview'

import { OptionRow } from './OptionRow'
import type { PendingPermissionRequest } from './pendingRequests'
import { RequestFrame } from './RequestFrame'

interface PermissionRequestProps {
  request: PendingPermissionRequest
  onRespond: (answer: ToolApprovalAnswer) => void
}

/** A tool waits until the user has seen what it is about to do. */
export function PermissionRequest({ request, onRespond }: PermissionRequestProps) {
  const { t } = useTranslation()
  const { approvalId, messageId, toolResponse } = request
  const stopAsking = useMcpAutoApproval(toolResponse.tool)
  const match = { approvalId, messageId }
  const allow = () => onRespond({ match, approved: true })
  const deny = () => onRespond({ match, approved: false, reason: t('message.tools.denied') })
  const options = [
    { label: t('message.tools.approval.allow'), onSelect: allow },
    stopAsking && {
      label: t('message.tools.approval.allow_always'),
      onSelect() {
        allow()
        stopAsking()
      },
    },
    { label: t('message.tools.approval.deny'), isDestructive: true, onSelect: deny },
  ].filter((option) => option !== undefined)
  return (
    <RequestFrame data-ui="chat.permission-request" title={t('message.tools.approval.title')}>
      <ToolCallPreview toolResponse={toolResponse} />
      <div>
        {options.map((option, index) => (
          <OptionRow key={option.label} index={index + 1} {...option} />
        ))}
      </div>
    </RequestFrame>
  )
}
