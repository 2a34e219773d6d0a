import type { PreferenceKey } from '@shared/data/preference'

import { loggerService } from '../services/core/logger'

const logger = loggerService.withContext('PreferenceService')

export type PreferenceCallback = (key: PreferenceKey, newValue: unknown, oldValue: unknown) => void

/** The listeners of the main process, by the key that they follow. */
export class PreferenceNotifier {
  private readonly callbacks = new Map<PreferenceKey, Set<PreferenceCallback>>()

  subscribe(key: PreferenceKey, callback: PreferenceCallback): () => void {
    const own: PreferenceCallback = (...change) => callback(...change)
    const callbacks = this.callbacks.get(key) ?? new Set()
    this.callbacks.set(key, callbacks.add(own))
    return () => {
      callbacks.delete(own)
      if (!callbacks.size && this.callbacks.get(key) === callbacks) this.callbacks.delete(key)
    }
  }

  notify(key: PreferenceKey, newValue: unknown, oldValue: unknown): void {
    for (const callback of [...(this.callbacks.get(key) ?? [])]) {
      try {
        callback(key, newValue, oldValue)
      } catch (error) {
        logger.error(`Error in preference subscription callback for ${key}:`, error)
      }
    }
  }

  getTotalSubscriptionCount(): number {
    return [...this.callbacks.values()].reduce((sum, callbacks) => sum + callbacks.size, 0)
  }

  getKeySubscriptionCount(key: PreferenceKey): number {
    return this.callbacks.get(key)?.size ?? 0
  }

  getSubscribedKeys(): PreferenceKey[] {
    return [...this.callbacks.keys()]
  }

  getSubscriptionStats(): Partial<Record<PreferenceKey, number>> {
    return Object.fromEntries([...this.callbacks].map(([key, callbacks]) => [key, callbacks.size]))
  }

  removeAllSubscriptions(): void {
    const count = this.getTotalSubscriptionCount()
    this.callbacks.clear()
    logger.debug(`Removed all ${count} preference subscriptions`)
  }
}
