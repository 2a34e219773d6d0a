import { KeyedMutex } from '@shared/utils/keyedMutex'

import type { ChannelLogger } from '../../ChannelAdapter'
import type { FeishuApi } from './feishuApi'

/** As the platform calls them. */
const REACTION_THINKING = 'Typing'
export const REACTION_DONE = 'OK'
export const REACTION_ERROR = 'CRY'

interface Reaction {
  messageId: string
  reactionId: string
  emoji: string
}

/** Shows on the latest message of a chat how its answer is doing. Nobody misses it when that fails. */
export class StatusReactions {
  private readonly latest = new Map<string, string>()
  private readonly placed = new Map<string, Reaction>()
  private readonly turns = new KeyedMutex()

  constructor(
    private readonly api: FeishuApi,
    private readonly log: ChannelLogger,
  ) {}

  /** At the latest message, if none is named. One that has its answer isn't being answered any more. */
  begin(chatId: string, newest?: string): Promise<void> {
    if (newest) this.latest.set(chatId, newest)
    return this.change(chatId, async (messageId, reaction) => {
      if (messageId !== reaction?.messageId) await this.place(chatId, messageId, REACTION_THINKING)
    })
  }

  /** Only where an answer was announced, or the last word was another one. */
  end = (chatId: string, emoji: typeof REACTION_DONE | typeof REACTION_ERROR): Promise<void> =>
    this.change(chatId, async (_latest, reaction) => {
      if (!reaction || reaction.emoji === emoji || reaction.emoji === REACTION_ERROR) return
      await this.place(chatId, reaction.messageId, emoji)
    })

  clear = (chatId: string): Promise<void> => this.change(chatId, () => this.remove(chatId))

  private async change(
    chatId: string,
    work: (latest: string, placed: Reaction | undefined) => Promise<void>,
  ): Promise<void> {
    const latest = this.latest.get(chatId)
    if (!latest) return
    try {
      await this.turns.runExclusive(chatId, () => work(latest, this.placed.get(chatId)))
    } catch (error) {
      this.log.debug('Failed to change the status reaction', { error })
    }
  }

  private async place(chatId: string, messageId: string, emoji: string): Promise<void> {
    await this.remove(chatId)
    const { reaction_id } = await this.api.call(`/im/v1/messages/${messageId}/reactions`, {
      label: 'Add status reaction',
      body: { reaction_type: { emoji_type: emoji } },
    })
    if (reaction_id) this.placed.set(chatId, { messageId, reactionId: reaction_id, emoji })
  }

  private async remove(chatId: string): Promise<void> {
    const reaction = this.placed.get(chatId)
    if (!reaction) return
    this.placed.delete(chatId)
    const { messageId, reactionId } = reaction
    await this.api.call(`/im/v1/messages/${messageId}/reactions/${reactionId}`, {
      label: 'Remove status reaction',
      method: 'DELETE',
    })
  }
}
