import { serializeError } from '@shared/ai/serializedError'
import type { ThinkingOption } from '@shared/data/model'

import { loggerService } from '../../core/logger'
import { messageService } from '../../data/message/MessageService'
import { topicService } from '../../data/topic/TopicService'
import type { NamedWork } from './PauseHolds'

const logger = loggerService.withContext('AiStreamManager')

/** A message that the user sent while an answer was coming. */
export interface PendingSteer {
  userMessageId: string
  /** Who answers; none: the model of the topic's assistant. */
  mentionedModelIds?: string[]
  reasoningEffort?: ThinkingOption
  fastMode: boolean
}

/**
 * What the user says while an answer is coming is stored at once and answered after it: each message by a turn of its
 * own, in their order.
 */
export class PendingSteers {
  private readonly queues = new Map<string, PendingSteer[]>()
  private readonly launches = new Map<string, Promise<void>>()
  /** Topics whose next turn waits for the end of a pause. */
  private readonly suppressed = new Set<string>()

  constructor(
    private readonly turns: {
      isPaused(): boolean
      /** Resolves when every answer of the topic's last turn is stored. */
      untilStored(topicId: string): Promise<void>
      hasLiveStream(topicId: string): boolean
      /** Begins the turn that answers the message; resolves to the message that the answer fills. */
      answer(topicId: string, steer: PendingSteer): Promise<string | undefined>
    },
  ) {}

  has = (topicId: string): boolean => this.queues.has(topicId)
  /** The next turn is about to begin, so whatever is said now comes after it. */
  isLaunching = (topicId: string): boolean => this.launches.has(topicId)

  untilLaunched = async (topicId: string): Promise<void> => this.launches.get(topicId)

  append(topicId: string, steer: PendingSteer): void {
    this.queues.set(topicId, [...(this.queues.get(topicId) ?? []), steer])
  }

  /** The messages stay, and can be sent again. */
  drop(topicId: string, terminal: string): void {
    const userMessageIds = this.queues.get(topicId)?.map((steer) => steer.userMessageId)
    this.queues.delete(topicId)
    if (userMessageIds) logger.info('Dropped pending steers', { topicId, userMessageIds, terminal })
  }

  /** Begins the next turn as soon as whoever ends the last one is done with it. */
  schedule(topicId: string): void {
    if (this.launches.has(topicId)) return
    const launch = Promise.resolve()
      .then(() => this.startNext(topicId))
      .catch((error: unknown) => {
        logger.error('Failed to start chat steer continuation', { topicId, error: serializeError(error) })
      })
      .finally(() => this.launches.delete(topicId))
    this.launches.set(topicId, launch)
  }

  resume(): void {
    const topicIds = [...this.suppressed]
    this.suppressed.clear()
    for (const topicId of topicIds) this.schedule(topicId)
  }

  getLaunches(): NamedWork[] {
    return [...this.launches].map(([topicId, launch]) => [launch, topicId])
  }

  private async startNext(topicId: string): Promise<void> {
    if (this.turns.isPaused()) return void this.suppressed.add(topicId)
    await this.turns.untilStored(topicId)
    const [steer, ...rest] = this.queues.get(topicId) ?? []
    // The end of a turn that somebody else began meanwhile comes back here.
    if (!steer || this.turns.hasLiveStream(topicId)) return
    if (rest.length > 0) this.queues.set(topicId, rest)
    else this.queues.delete(topicId)
    const answerId = await this.turns.answer(topicId, steer)
    if (answerId) this.lineUp(topicId, steer, answerId)
  }

  /**
   * Messages that were sent one after the other hang below each other. The answer to the first comes between them: the
   * next one must know it, and the conversation still ends with the last.
   */
  private lineUp(topicId: string, answered: PendingSteer, answerId: string): void {
    const waiting = this.queues.get(topicId) ?? []
    const [next] = waiting
    const last = waiting.at(-1)
    if (!next || !last) return
    const { parentId } = messageService.getById(next.userMessageId)
    const former = messageService.getById(answered.userMessageId)
    if (parentId !== former.id && parentId !== former.parentId) return
    messageService.update(next.userMessageId, { parentId: answerId })
    topicService.setActiveNode(topicId, last.userMessageId)
  }
}
