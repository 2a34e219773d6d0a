import type { PreferenceKey } from '@shared/data/preference'

import { loggerService } from '../core/logger'
import { KeyedCallbacks } from './KeyedCallbacks'

const logger = loggerService.withContext('PreferenceService')

type PreferenceCallback = (key: PreferenceKey, newValue: unknown, oldValue: unknown) => void

/** The listeners of the main process. */
export class PreferenceNotifier {
  private readonly callbacks = new KeyedCallbacks<PreferenceKey, PreferenceCallback>()

  subscribe = (key: PreferenceKey, callback: PreferenceCallback) => this.callbacks.add(key, callback)

  notify(key: PreferenceKey, newValue: unknown, oldValue: unknown): void {
    for (const callback of this.callbacks.of(key)) {
      try {
        callback(key, newValue, oldValue)
      } catch (error) {
        logger.error(`Error in preference subscription callback for ${key}:`, error)
      }
    }
  }

  getTotalSubscriptionCount = () => this.callbacks.count()
  getKeySubscriptionCount = (key: PreferenceKey) => this.callbacks.count(key)
  getSubscribedKeys = () => this.callbacks.keys()

  getSubscriptionStats(): Partial<Record<PreferenceKey, number>> {
    return Object.fromEntries(this.callbacks.keys().map((key) => [key, this.callbacks.count(key)]))
  }

  removeAllSubscriptions(): void {
    const count = this.callbacks.count()
    this.callbacks.clear()
    logger.debug(`Removed all ${count} preference subscriptions`)
  }
}
