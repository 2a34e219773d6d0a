import { KeyedListeners } from '@renderer/services/KeyedListeners'
import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('TopicListeners')

/** Who wants to hear something of a topic. One listener that fails must not keep the others from hearing. */
export class TopicListeners<Args extends unknown[] = []> extends KeyedListeners<string, Args> {
  /** `complaint` is what the log says of a listener that throws. */
  constructor(private readonly complaint: string) {
    super()
  }

  override call(listener: (...args: Args) => void, args: Args, complaint = this.complaint): void {
    try {
      listener(...args)
    } catch (error) {
      logger.warn(complaint, error)
    }
  }
}
