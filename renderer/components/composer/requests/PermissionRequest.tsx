import { InfoIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import type { ToolApprovalAnswer } from '@renderer/components/message-list'
import { withDirectionMarks } from '@renderer/components/message/code/directionMarks'
import { useMcpAutoApproval } from '@renderer/components/message/tools/useMcpAutoApproval'
import { ToolCallPreview } from '@renderer/components/message/tools/ToolCallPreview'

import { OptionRow } from './OptionRow'
import type { PendingPermissionRequest } from './pendingRequests'
import { RequestFrame } from './RequestFrame'

interface PermissionRequestProps {
  topicId: string
  request: PendingPermissionRequest
  onRespond: (answer: ToolApprovalAnswer) => void
}

/** A tool waits until the user has seen what it is about to do. */
export function PermissionRequest({ topicId, request, onRespond }: PermissionRequestProps) {
  const { t } = useTranslation()
  const { approvalId, messageId, toolResponse, explanation } = request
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
    <RequestFrame
      data-ui="chat.permission-request"
      topicId={topicId}
      title={t('message.tools.approval.title')}
    >
      <ToolCallPreview toolResponse={toolResponse} />
      {explanation && (
        <p className="flex items-start gap-2 px-3 text-sm wrap-anywhere">
          <InfoIcon aria-hidden className="mt-0.5 size-4 shrink-0 text-muted-foreground" />
          <span>{withDirectionMarks(explanation)}</span>
        </p>
      )}
      <div className="flex flex-col gap-1.5">
        {options.map((option) => (
          <OptionRow key={option.label} {...option} />
        ))}
      </div>
    </RequestFrame>
  )
}
