import type { MessageSnapshot } from '@shared/data/message'
import { createUniqueModelId, isUniqueModelId, isUsableModelId, type UniqueModelId } from '@shared/data/model'
import { ZENTRIAI_DEFAULT_MODEL_ID, ZENTRIAI_PROVIDER_ID } from '@shared/data/provider'
import { isRecord } from '@shared/utils/isRecord'

/**
 * The earlier generation named a model by a record with its provider, or by a text. Null where neither names one, and
 * where today's ids can't hold the name.
 */
export function legacyModelToUniqueId(model: unknown, fallback?: unknown): UniqueModelId | null {
  const { provider, id } = isRecord(model) ? model : {}
  return toUniqueId(trimmed(provider), trimmed(id)) ?? asUniqueId(trimmed(fallback))
}

/** The same for models that people talk to: the managed service has a single one. */
export function legacyChatModelToUniqueId(model: unknown, fallback?: unknown): UniqueModelId | null {
  const id = legacyModelToUniqueId(model, fallback)
  const provider = isRecord(model) ? trimmed(model['provider']) : ''
  const isManaged = provider === ZENTRIAI_PROVIDER_ID || id?.startsWith(`${ZENTRIAI_PROVIDER_ID}::`)
  return isManaged ? createUniqueModelId(ZENTRIAI_PROVIDER_ID, ZENTRIAI_DEFAULT_MODEL_ID) : id
}

function toUniqueId(provider: string, id: string): UniqueModelId | null {
  if (!provider || id.includes('::')) return asUniqueId(id)
  return provider.includes('::') || !isUsableModelId(id) ? null : createUniqueModelId(provider, id)
}

const asUniqueId = (text: string): UniqueModelId | null =>
  isUniqueModelId(text) && isUsableModelId(text) ? text : null

/** Who answered and with which model, as both were called then. */
export function buildMessageSnapshot(
  model: unknown,
  author: Omit<MessageSnapshot, 'model'> | null | undefined,
): MessageSnapshot | null {
  if (!author || !isRecord(model)) return null
  const { id, provider, name, group } = model
  if (typeof id !== 'string' || typeof provider !== 'string' || !id.trim() || !provider.trim()) return null
  return {
    ...author,
    model: {
      id,
      name: typeof name === 'string' && name ? name : id,
      provider,
      ...(typeof group === 'string' && { group }),
    },
  }
}

const trimmed = (value: unknown): string => (typeof value === 'string' ? value.trim() : '')
