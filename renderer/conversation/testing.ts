import { mainProcess } from '@renderer/services/testing'

import type { ChatChunk } from '@shared/ai/chat'
import type { SerializedError } from '@shared/ai/serializedError'
import type { StreamStatus } from '@shared/data/cache'
import type { BranchMessage, Message, MessagePart } from '@shared/data/message'
import type { AttachResult, StreamChunkPayload } from '@shared/ipc/aiStream'

export const MODEL = 'p::m'

let topics = 0

export const storedMessage = (id: string, fields: Partial<Message> = {}): Message => ({
  id,
  topicId: '',
  parentId: null,
  role: 'user',
  data: { parts: [{ type: 'text', text: id }] },
  searchableText: '',
  status: 'success',
  siblingsGroupId: 0,
  modelId: null,
  messageSnapshot: null,
  stats: null,
  compactionSummary: null,
  createdAt: new Date(0).toISOString(),
  updatedAt: new Date(0).toISOString(),
  ...fields,
})

/**
 * A topic of the scripted main process, which answers and tells what the real one would, step by step:
 *
 *     const topic = new ScriptedTopic(); topic.begin('answer'); topic.say('Hel', 'lo'); topic.end(); topic.store()
 */
export class ScriptedTopic {
  readonly id = `topic-${++topics}`
  items: BranchMessage[] = []
  attached = 0
  /** Holds the answer to an attach back until it is resolved. */
  attachGate: Promise<unknown> | undefined
  private turns = 0
  private anchorMessageId = ''
  private begun: MessagePart[] = []
  private said: StreamChunkPayload[] = []
  private status: StreamStatus['status'] = 'done'
  private failure: { end: 'error'; error: SerializedError } | undefined

  constructor(messages: Message[] = []) {
    this.items = messages.map((message) => ({ message: { ...message, topicId: this.id } }))
    mainProcess.serve('GET', `/topics/${this.id}/messages`, () => ({
      items: this.items,
      activeNodeId: this.items.at(-1)?.message.id ?? null,
      assistantId: null,
    }))
  }

  private get turnId() {
    return `${this.id}:${this.turns}`
  }

  /** The model goes on with `parts`, or begins an empty message. */
  begin(anchorMessageId: string, parts: MessagePart[] = []): void {
    this.turns += 1
    Object.assign(this, { anchorMessageId, begun: parts, said: [], failure: undefined })
    this.tellStatus('pending')
  }

  send(...chunks: ChatChunk[]): void {
    for (const chunk of chunks) {
      const payload = { ...this.ids, seq: this.said.length + 1, chunk }
      this.said.push(payload)
      mainProcess.emit('ai.stream.chunk', payload)
    }
  }

  say(...deltas: string[]): void {
    if (!this.said.some(({ chunk }) => chunk.type === 'text-start'))
      this.send({ type: 'text-start', id: '0' })
    this.send(...deltas.map((delta): ChatChunk => ({ type: 'text-delta', id: '0', delta })))
  }

  /** Only said: nothing is stored yet. */
  end(error?: string): void {
    const end = { ...this.ids, isTopicDone: true }
    if (!error) return mainProcess.emit('ai.stream.done', { ...end, status: 'success' })
    this.failure = { end: 'error', error: { name: null, message: error, stack: null } }
    mainProcess.emit('ai.stream.error', { ...end, error: this.failure.error })
  }

  /** From now on the answer is read with the other messages. */
  store(parts: MessagePart[], status: StreamStatus['status'] = 'done'): void {
    this.items = this.items.map((item) =>
      item.message.id === this.anchorMessageId
        ? { message: { ...item.message, data: { parts }, status: 'success' } }
        : item,
    )
    this.tellStatus(status)
  }

  private get ids() {
    const { id: topicId, turnId, anchorMessageId } = this
    return { topicId, turnId, executionId: MODEL, anchorMessageId }
  }

  private tellStatus(status: StreamStatus['status']): void {
    this.status = status
    const anchor = { executionId: MODEL, anchorMessageId: this.anchorMessageId }
    const value: StreamStatus = {
      status,
      turnId: this.turnId,
      activeExecutions: status === 'pending' ? [anchor] : [],
      awaitingApprovalAnchors: status === 'awaiting-approval' ? [anchor] : [],
    }
    mainProcess.syncCache({ type: 'shared', key: `topic.stream.statuses.${this.id}`, value })
  }

  async attach(): Promise<AttachResult> {
    this.attached += 1
    const { turnId, begun: parts, failure } = this
    const said = [...this.said]
    await this.attachGate
    if (this.status !== 'pending') return { status: 'done', turnId, finalMessages: {} }
    const { anchorMessageId } = this
    return {
      status: 'attached',
      turnId,
      executions: [{ executionId: MODEL, anchorMessageId, parts, seq: said.length, ...failure }],
      bufferedChunks: said,
    }
  }
}

/** Serves the attaches of all scripted topics. */
export function serveTopics(...served: ScriptedTopic[]): void {
  mainProcess.answer('ai.stream.attach', ({ topicId }: { topicId: string }) => {
    const topic = served.find(({ id }) => id === topicId)
    return topic ? topic.attach() : { status: 'not-found' }
  })
  mainProcess.answer('ai.stream.detach', () => undefined)
}
