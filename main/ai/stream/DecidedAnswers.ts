import { serializeError } from '@shared/ai/serializedError'

import { loggerService } from '../../core/logger'
import type { ContinuedTurn, TopicTurns } from '../core/toolApprovals'
import { refuseApprovals, reopenApprovals } from './approvals'
import type { StreamListener } from './StreamListener'
import type { TopicStream } from './TopicStream'
import type { StreamOpenRequest } from './turns/ChatContextProvider'
import { WebContentsListener } from './WebContentsListener'

const logger = loggerService.withContext('AiStreamManager')

/** Answers whose tool calls the user has decided on: they go on at once, or after the turn that is running. */
export class DecidedAnswers implements TopicTurns {
  /** By message. */
  private readonly later = new Map<string, ContinuedTurn>()

  constructor(
    private readonly turns: {
      findStream(topicId: string): TopicStream | undefined
      /** Resolves when no turn runs and none is about to. */
      untilIdle(topicId: string): Promise<void>
      dispatch(subscriber: StreamListener, request: StreamOpenRequest): Promise<unknown>
    },
  ) {}

  isAnswering = (topicId: string, messageId: string): boolean =>
    this.turns.findStream(topicId)?.isFilling(messageId) ?? false

  async continueTurn(turn: ContinuedTurn): Promise<boolean> {
    const { topicId, parentAnchorId } = turn
    const running = this.turns.findStream(topicId)
    if (!running?.isLive || running.isFilling(parentAnchorId)) return this.start(turn)
    running.stopWaitingFor(parentAnchorId)
    if (!this.later.has(parentAnchorId)) void this.startLater(turn)
    return true
  }

  /** The user has ended the topic's turn, and with it what was to follow. */
  refuse(topicId: string): void {
    for (const [messageId, turn] of this.later) {
      if (turn.topicId !== topicId) continue
      this.later.delete(messageId)
      refuseApprovals(messageId)
    }
  }

  private async startLater(turn: ContinuedTurn): Promise<void> {
    const { topicId, parentAnchorId } = turn
    this.later.set(parentAnchorId, turn)
    try {
      await this.turns.untilIdle(topicId)
      if (this.later.delete(parentAnchorId)) await this.start(turn)
    } catch (error) {
      // The calls wait for consent again.
      logger.warn('An answer could not go on after the running turn', serializeError(error), { topicId })
    }
  }

  private async start({ windowId, ...turn }: ContinuedTurn): Promise<boolean> {
    const { topicId, parentAnchorId } = turn
    const isAnswering = () => this.isAnswering(topicId, parentAnchorId)
    try {
      const subscriber = new WebContentsListener(windowId, topicId)
      await this.turns.dispatch(subscriber, { trigger: 'continue-conversation', ...turn })
    } catch (error) {
      // The same decision came twice, and the first has set the turn going.
      if (!isAnswering()) throw error
    } finally {
      if (!isAnswering()) reopenApprovals(parentAnchorId)
    }
    return isAnswering()
  }
}
