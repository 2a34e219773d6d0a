import type { ChatChunk } from '@shared/ai/chat'
import { projectStreamChunkForRenderer } from '@shared/data/message'

import { application } from '../../core/application'
import type { ChunkPlace, ExecutionResult, FailedResult, StreamListener } from './StreamListener'

/** Sends a topic's stream to one window. Once a window and topic; shared/ipc/aiStream.ts says what it gets. */
export class WebContentsListener implements StreamListener {
  readonly id: string

  constructor(
    private readonly windowId: string,
    private readonly topicId: string,
  ) {
    this.id = `window:${windowId}:${topicId}`
  }

  onChunk(
    chunk: ChatChunk,
    executionId: string,
    anchorMessageId: string | undefined,
    place: ChunkPlace,
  ): void {
    const { topicId } = this
    application.get('IpcApiService').send(this.windowId, 'ai.stream.chunk', {
      topicId,
      ...place,
      executionId,
      ...(anchorMessageId && { anchorMessageId }),
      chunk: projectStreamChunkForRenderer(chunk, topicId, anchorMessageId),
    })
  }

  onDone(result: ExecutionResult): void {
    const { modelId: executionId } = result
    const status = result.status === 'paused' ? 'paused' : 'success'
    const { windowId } = this
    application
      .get('IpcApiService')
      .send(windowId, 'ai.stream.done', { ...this.describeEnd(result), executionId, status })
  }

  onPaused = (result: ExecutionResult): void => this.onDone(result)

  onError(result: FailedResult): void {
    const { modelId: executionId, error } = result
    application.get('IpcApiService').send(this.windowId, 'ai.stream.error', {
      ...this.describeEnd(result),
      ...(executionId && { executionId }),
      error,
    })
  }

  isAlive(): boolean {
    const window = application.get('WindowManager').getWindow(this.windowId)
    return window !== undefined && !window.isDestroyed()
  }

  private describeEnd({ turnId, anchorMessageId, isTopicDone }: ExecutionResult | FailedResult) {
    const { topicId } = this
    return { topicId, turnId, ...(anchorMessageId && { anchorMessageId }), isTopicDone }
  }
}
