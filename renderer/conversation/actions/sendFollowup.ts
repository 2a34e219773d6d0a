import { composeMessage } from '@renderer/components/composer/composeMessage'
import type { SendFollowup } from '@renderer/components/composer/followups/FollowupQueue'
import { toast } from '@renderer/components/kit'
import { ipcApi } from '@renderer/services/ipcApi'

import { getBlockedTurnMessage } from '../stream/blockedTurn'
import { streamDispatchService } from '../stream/StreamDispatchService'

/** Sends a message that has waited; whoever shows the conversation sees it come. True when it is on its way. */
export const sendFollowup: SendFollowup = async (topicId, { draft, modelIds, accessiblePaths }) => {
  const { userMessageParts } = await composeMessage(draft, { accessiblePaths })
  const ack = await ipcApi.request('ai.stream.open', {
    topicId,
    trigger: 'submit-message',
    userMessageParts,
    ...(modelIds && { mentionedModelIds: modelIds }),
  })
  if (ack.mode === 'blocked') {
    void toast.error(getBlockedTurnMessage(ack))
    return false
  }
  streamDispatchService.notify({ ok: true, topicId, ack })
  return true
}
