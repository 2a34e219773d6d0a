import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('TopicListeners')

/** Who wants to hear something of a topic. One listener that fails must not keep the others from hearing. */
export class TopicListeners<Args extends unknown[] = []> {
  private readonly all = new Map<string, Set<(...args: Args) => void>>()

  /** `complaint` is what the log says of a listener that throws. */
  constructor(private readonly complaint: string) {}

  add(topicId: string, listener: (...args: Args) => void): () => void {
    const own = this.all.get(topicId) ?? new Set()
    this.all.set(topicId, own.add(listener))
    return () => {
      if (own.delete(listener) && own.size === 0) this.all.delete(topicId)
    }
  }

  /** Listeners may leave while they are called. */
  tell(topicId: string, ...args: Args): void {
    for (const listener of this.all.get(topicId) ?? []) this.call(listener, args)
  }

  call(listener: (...args: Args) => void, args: Args, complaint = this.complaint): void {
    try {
      listener(...args)
    } catch (error) {
      logger.warn(complaint, error)
    }
  }
}
