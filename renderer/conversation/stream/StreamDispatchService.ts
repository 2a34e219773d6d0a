import type { IpcInput } from '@shared/ipc'
import type { StreamAcknowledgement } from '@shared/ipc/aiStream'
import { toError } from '@shared/utils/errorMessage'

import { toast } from '@renderer/components/kit'
import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

import { getBlockedTurnMessage } from './blockedTurn'
import { TopicListeners } from './TopicListeners'

const logger = loggerService.withContext('StreamDispatchService')

export type StreamRequest = IpcInput<'ai.stream.open'>
type DispatchResult =
  | { ok: true; topicId: string; ack: StreamAcknowledgement }
  | { ok: false; topicId: string; error: Error }

/** Opens turns for callers that don't wait for them; whoever shows the topic hears what became of it. */
class StreamDispatchService {
  private readonly listeners = new TopicListeners<[DispatchResult]>('stream dispatch listener threw')

  dispatch(topicId: string, request: StreamRequest): void {
    ipcApi.request('ai.stream.open', request).then(
      (ack) => {
        if (ack.mode === 'blocked') toast.error(getBlockedTurnMessage(ack))
        this.notify({ ok: true, topicId, ack })
      },
      (reason: unknown) => {
        const error = toError(reason)
        logger.error('streamOpen IPC failed', error)
        this.notify({ ok: false, topicId, error })
      },
    )
  }

  subscribe(topicId: string, listener: (result: DispatchResult) => void): () => void {
    return this.listeners.add(topicId, listener)
  }

  notify(result: DispatchResult): void {
    this.listeners.tell(result.topicId, result)
  }
}

export const streamDispatchService = new StreamDispatchService()
