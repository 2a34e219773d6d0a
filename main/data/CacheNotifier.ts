import { escapePattern } from '@shared/utils/escapePattern'

import { loggerService } from '../core/logger'
import { KeyedCallbacks } from './KeyedCallbacks'

const logger = loggerService.withContext('CacheService')

type CacheCallback = (newValue: unknown, oldValue: unknown, key: string) => void

/** Listeners by key, or by a template such as "topic.stream.statuses.${topicId}" for a family of keys. */
export class CacheNotifier {
  private readonly callbacks = new KeyedCallbacks<string, CacheCallback>()

  subscribe = (key: string, callback: CacheCallback) => this.callbacks.add(key, callback)

  /** Those of the key itself first, then those of the templates that it fits. */
  notify(key: string, newValue: unknown, oldValue: unknown): void {
    const templates = this.callbacks
      .keys()
      .filter((other) => other !== key && isTemplateKey(other) && templateToRegex(other).test(key))
    for (const subscribed of [key, ...templates]) {
      for (const callback of this.callbacks.of(subscribed)) {
        try {
          callback(newValue, oldValue, key)
        } catch (error) {
          logger.error(`Error in cache subscription callback for "${key}":`, error)
        }
      }
    }
  }

  clear = () => this.callbacks.clear()
  getListenerCount = (key?: string) => this.callbacks.count(key)
}

const isTemplateKey = (key: string) => key.includes('${') && key.includes('}')

function templateToRegex(template: string): RegExp {
  const literals = template.split(/\$\{[^}]*\}/).map(escapePattern)
  return new RegExp(`^${literals.join('[\\w-]+')}$`)
}
