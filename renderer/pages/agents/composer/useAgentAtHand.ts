import { useEffect } from 'react'

import type { ComposerEditor } from '@renderer/components/composer/editor/ComposerEditor'
import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('AgentComposer')

/** It ends a few minutes after it was asked for last. */
const ASK_EVERY_MS = 60_000

/** The agent's program needs a moment to start, and begins with the first letter of a message. */
export function useAgentAtHand(sessionId: string, editor: ComposerEditor): void {
  useEffect(() => {
    let askedAt = -Infinity
    return editor.subscribeInput(({ cause }) => {
      if (cause !== 'user-input' || performance.now() - askedAt < ASK_EVERY_MS) return
      askedAt = performance.now()
      ipcApi.request('ai.agent.session.prime', { sessionId }).catch((error: unknown) => {
        // Then it starts with the message.
        logger.debug('The program of the agent could not be asked for', { error })
      })
    })
  }, [sessionId, editor])
}
