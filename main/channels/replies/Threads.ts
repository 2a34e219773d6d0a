import type { MessageId } from '../ChannelAdapter'

const MOST_MESSAGES = 1000

/** Where the messages of a chat stand that has threads or topics, so that their answers stand there, too. */
export class Threads<Thread> {
  private readonly threads = new Map<string, Thread>()

  remember(chatId: string, messageId: MessageId, thread: Thread): void {
    this.threads.set(`${chatId} ${messageId}`, thread)
    const [oldest] = this.threads.keys()
    if (this.threads.size > MOST_MESSAGES) this.threads.delete(oldest!)
  }

  find(chatId: string, messageId: MessageId | undefined): Thread | undefined {
    return messageId === undefined ? undefined : this.threads.get(`${chatId} ${messageId}`)
  }
}
