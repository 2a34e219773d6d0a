import type { ChatChunk } from '@shared/ai/chat'
import { LiveMessage } from '@shared/ai/LiveMessage'
import { serializeError } from '@shared/ai/serializedError'

import { application } from '../../core/application'
import { loggerService } from '../../core/logger'
import { agentSessionMessageService } from '../../data/agent/AgentSessionMessageService'

const logger = loggerService.withContext('AgentSessionRuntimeService')

/** Windows are shown what is new this often. */
const PUBLISH_EVERY_MS = 200
/** So long they find it in the cache, until they have read the stored message. */
const HANDOFF_TTL_MS = 60_000

/**
 * Subagents may outlive the answer in which they were called. What they do belongs to that call all the same: windows
 * follow it in the cache, and the stored message gets it when they are done.
 */
export class BackgroundFlows {
  /** Which message holds a call. */
  private readonly messageIds = new Map<string, string>()
  private readonly answers = new Map<string, LiveMessage>()
  /** What came before the message was stored. */
  private readonly early = new Map<string, ChatChunk[]>()
  private readonly unstored = new Set<string>()
  private timer: NodeJS.Timeout | undefined

  constructor(private readonly sessionId: string) {}

  /** The message is being written. */
  follow(messageId: string, chunk: ChatChunk): void {
    if (chunk.type !== 'tool-input-start' && chunk.type !== 'tool-input-available') return
    this.messageIds.set(chunk.toolCallId, messageId)
    this.unstored.add(messageId)
  }

  add(rootToolCallId: string, chunk: ChatChunk): void {
    const messageId = this.messageIds.get(rootToolCallId)
    if (messageId === undefined) {
      return logger.debug('Ignoring detached subagent flow chunk without a persisted message anchor')
    }
    if ('toolCallId' in chunk) this.messageIds.set(chunk.toolCallId, messageId)
    if (this.unstored.has(messageId)) {
      const early = this.early.get(messageId)
      if (early) early.push(chunk)
      else this.early.set(messageId, [chunk])
      return
    }
    this.open(messageId)?.add(chunk)
    this.timer ??= setTimeout(() => this.publish(), PUBLISH_EVERY_MS)
  }

  markStored(messageId: string): void {
    if (!this.unstored.delete(messageId)) return
    const chunks = this.early.get(messageId) ?? []
    this.early.delete(messageId)
    for (const chunk of chunks) this.open(messageId)?.add(chunk)
    if (chunks.length > 0) this.publish()
  }

  /** Nobody is at work any more. */
  finish(): void {
    if (this.answers.size === 0) return
    this.publish()
    for (const [messageId, answer] of this.answers) {
      try {
        agentSessionMessageService.replaceMessageParts(this.sessionId, messageId, answer.read())
      } catch (error) {
        logger.warn('Failed to finalize detached subagent flow parts', serializeError(error))
      }
    }
    this.answers.clear()
  }

  private open(messageId: string): LiveMessage | undefined {
    const known = this.answers.get(messageId)
    if (known) return known
    try {
      const { parts } = agentSessionMessageService.getSessionMessage(this.sessionId, messageId).data
      const answer = new LiveMessage(parts)
      this.answers.set(messageId, answer)
      return answer
    } catch {
      return undefined // The person has deleted it.
    }
  }

  private publish(): void {
    clearTimeout(this.timer)
    this.timer = undefined
    const cache = application.get('CacheService')
    for (const [messageId, answer] of this.answers) {
      cache.setShared(
        `agent.session.flow_parts.${this.sessionId}.${messageId}`,
        answer.read(),
        HANDOFF_TTL_MS,
      )
    }
  }
}
