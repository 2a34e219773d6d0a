import { composeMessage } from '@renderer/components/composer/composeMessage'
import type { ComposerDraft } from '@renderer/components/composer/document/draft'
import { toast } from '@renderer/components/kit'
import { ipcApi } from '@renderer/services/ipcApi'

import { getBlockedTurnMessage } from '../stream/blockedTurn'
import { streamDispatchService } from '../stream/StreamDispatchService'

/** Sends a message that has waited; whoever shows the conversation sees it come. True when it is on its way. */
export async function sendFollowup(topicId: string, draft: ComposerDraft): Promise<boolean> {
  const { userMessageParts } = await composeMessage(draft)
  const ack = await ipcApi.request('ai.stream.open', { topicId, trigger: 'submit-message', userMessageParts })
  if (ack.mode === 'blocked') {
    void toast.error(getBlockedTurnMessage(ack))
    return false
  }
  streamDispatchService.notify({ ok: true, topicId, ack })
  return true
}
