import { toError } from '@shared/utils/errorMessage'
import { useCallback } from 'react'

import type { ToolApprovalAnswer } from '@renderer/components/message-list'
import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('useToolApprovalBridge')

/** Hands the user's decision about a tool over. When the last one is made, the answer goes on by itself. */
export function useToolApprovalBridge(topicId: string): (answer: ToolApprovalAnswer) => Promise<void> {
  return useCallback(
    async ({ match: { approvalId, messageId }, approved, reason, updatedInput }) => {
      try {
        const decision = { approvalId, approved, reason, updatedInput }
        const { ok } = await ipcApi.request('ai.tool.respond_approval', {
          ...decision,
          topicId,
          anchorId: messageId,
        })
        if (!ok) throw new Error('Main rejected the tool-approval decision')
      } catch (failure) {
        const error = toError(failure)
        const details = { approvalId, approved, error: error.message }
        logger.error('Failed to deliver tool-approval decision to main', details)
        throw error
      }
    },
    [topicId],
  )
}
