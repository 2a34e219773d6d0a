import { useCallback, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'

import {
  type ToolApprovalAnswer,
  useMessageListActions,
  useMessageListState,
  useOptionalMessageListTopicId,
} from '@renderer/components/message-list'
import { useCallName } from '@renderer/components/message/tools/useCallName'
import { useLatest } from '@renderer/hooks/useLatest'
import { tellFailure } from '@renderer/services/tellFailure'

import { type ComposerOverride, useComposerOverrides } from '../overrides'
import { AskUserQuestionComposer } from './AskUserQuestionComposer'
import { findConversationRequests } from './pendingRequests'
import { PermissionRequest } from './PermissionRequest'

/** Asks in the composer's place what the tools of a conversation wait for. Belongs into its `MessageListProvider`. */
export function ToolRequests() {
  useComposerOverrides(useToolApprovalComposerOverrides())
  return null
}

function useToolApprovalComposerOverrides(): readonly ComposerOverride[] {
  const { t } = useTranslation()
  const actions = useLatest(useMessageListActions())
  const topicId = useOptionalMessageListTopicId() ?? ''
  const question = useMessageListState(
    ({ partsByMessageId, streamingLayers }) =>
      findConversationRequests(partsByMessageId, streamingLayers).question,
  )
  const permission = useMessageListState(
    ({ partsByMessageId, streamingLayers }) =>
      findConversationRequests(partsByMessageId, streamingLayers).permission,
  )
  const { getCallName } = useCallName()
  const permissionName = permission && getCallName(permission.toolResponse)
  /** Answered, though the part may not say so yet. */
  const [dismissed, setDismissed] = useState<ReadonlySet<string>>(new Set())

  const respond = useCallback(
    async (answer: ToolApprovalAnswer): Promise<boolean> => {
      try {
        await actions.current.respondToolApproval?.(answer)
        return true
      } catch (error) {
        tellFailure(error, 'message.tools.approvalError')
        return false
      }
    },
    [actions],
  )
  const respondAtOnce = useCallback(
    async (answer: ToolApprovalAnswer) => {
      const { approvalId } = answer.match
      setDismissed((ids) => new Set(ids).add(approvalId))
      // Perhaps nobody waits for the answer any more. Whoever refuses wants to write on, and nothing runs either way.
      if ((await respond(answer)) || !answer.approved) return
      setDismissed((ids) => new Set([...ids].filter((id) => id !== approvalId)))
    },
    [respond],
  )

  return useMemo(() => {
    const overrides: ComposerOverride[] = []
    if (question && !dismissed.has(question.approvalId)) {
      overrides.push({
        id: `question:${question.approvalId}`,
        title: t('message.tools.approval.question_title'),
        question: question.input.questions[0]!.question,
        render: () => (
          <AskUserQuestionComposer
            topicId={topicId}
            request={question}
            onRespond={(answer) => (answer.approved ? respond(answer) : respondAtOnce(answer))}
          />
        ),
      })
    }
    if (permission && !dismissed.has(permission.approvalId)) {
      overrides.push({
        id: `permission:${permission.approvalId}`,
        title: t('message.tools.approval.title'),
        question: permissionName!,
        render: () => (
          <PermissionRequest
            topicId={topicId}
            request={permission}
            onRespond={(answer) => void respondAtOnce(answer)}
          />
        ),
      })
    }
    return overrides
  }, [question, permission, permissionName, dismissed, topicId, respond, respondAtOnce, t])
}
