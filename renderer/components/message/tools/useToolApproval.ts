import type { MessagePart } from '@shared/data/message'
import { isToolUIPart } from '@shared/data/message'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import { useOptionalMessageListActions } from '@renderer/components/message-list'
import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('useToolApproval')

/** The question whether a tool may run, and the ways to answer it; none in a list that only shows. */
export function useToolApproval(part: MessagePart | undefined, messageId: string) {
  const { t } = useTranslation()
  const actions = useOptionalMessageListActions()
  const approvalId = part && isToolUIPart(part) ? part.approval?.id : undefined
  /** A tool may ask again. */
  const [answeredId, setAnsweredId] = useState<string>()
  const respond = actions?.respondToolApproval
  if (!approvalId || !respond) return undefined

  const answer = async (approved: boolean) => {
    setAnsweredId(approvalId)
    const match = { approvalId, messageId }
    try {
      await respond(approved ? { match, approved } : { match, approved, reason: t('message.tools.denied') })
    } catch (error) {
      setAnsweredId(undefined)
      logger.error('Tool approval response failed', error)
      actions.notifyError?.(t('message.tools.approvalError'))
    }
  }
  return {
    isSubmitting: answeredId === approvalId,
    confirm: () => void answer(true),
    cancel: () => void answer(false),
  }
}
