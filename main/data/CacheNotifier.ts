import { loggerService } from '../services/core/logger'

const logger = loggerService.withContext('CacheService')

export type CacheCallback = (newValue: unknown, oldValue: unknown, key: string) => void

/** Listeners by key, or by a template such as "topic.stream.statuses.${topicId}" for a family of keys. */
export class CacheNotifier {
  private readonly callbacks = new Map<string, Set<CacheCallback>>()

  subscribe(key: string, callback: CacheCallback): () => void {
    const own: CacheCallback = (...change) => callback(...change)
    const callbacks = this.callbacks.get(key) ?? new Set()
    this.callbacks.set(key, callbacks.add(own))
    return () => {
      callbacks.delete(own)
      if (!callbacks.size && this.callbacks.get(key) === callbacks) this.callbacks.delete(key)
    }
  }

  /** Those of the key itself first, then those of the templates that it fits. */
  notify(key: string, newValue: unknown, oldValue: unknown): void {
    const fitting = [...this.callbacks.keys()].filter(
      (other) => other !== key && isTemplateKey(other) && templateToRegex(other).test(key),
    )
    for (const subscribed of [key, ...fitting]) {
      for (const callback of [...(this.callbacks.get(subscribed) ?? [])]) {
        try {
          callback(newValue, oldValue, key)
        } catch (error) {
          logger.error(`Error in cache subscription callback for "${key}":`, error)
        }
      }
    }
  }

  clear(): void {
    this.callbacks.clear()
  }

  getListenerCount(key?: string): number {
    if (key !== undefined) return this.callbacks.get(key)?.size ?? 0
    return [...this.callbacks.values()].reduce((sum, callbacks) => sum + callbacks.size, 0)
  }
}

export const isTemplateKey = (key: string) => key.includes('${') && key.includes('}')

export function templateToRegex(template: string): RegExp {
  const literals = template
    .split(/\$\{[^}]*\}/)
    .map((text) => text.replaceAll(/[.*+?^${}()|[\]\\]/g, String.raw`\$&`))
  return new RegExp(`^${literals.join('[\\w-]+')}$`)
}
