import { z } from 'zod'

/**
 * "<provider id>::<model id>": the unique id of a configured model, in records, pins, preferences and paths. A provider
 * id never contains "::", so the first one separates; a model id may contain "/", ":" and "::".
 */
export type UniqueModelId = `${string}::${string}`

const SEPARATOR = '::'

/** Characters that model ids can't contain, because the id is used unescaped in the path "/models/:uniqueModelId*". */
const RESERVED_UNIQUE_MODEL_ID_ROUTE_CHARS = ['?', '#', '%'] as const

export function createUniqueModelId(providerId: string, modelId: string): UniqueModelId {
  if (!providerId) throw new Error('providerId cannot be empty')
  if (providerId.includes(SEPARATOR)) throw new Error(`providerId cannot contain "::": ${providerId}`)
  if (!modelId) throw new Error('modelId cannot be empty')
  const reserved = findReservedChar(modelId)
  if (reserved) throw new Error(`modelId cannot contain reserved route character "${reserved}": ${modelId}`)
  return `${providerId}${SEPARATOR}${modelId}`
}

/** Whether an id in a provider's list of models can be used; a single bad one must not spoil the list. */
export const isUsableModelId = (modelId: string): boolean => modelId !== '' && !findReservedChar(modelId)

const findReservedChar = (modelId: string) =>
  RESERVED_UNIQUE_MODEL_ID_ROUTE_CHARS.find((char) => modelId.includes(char))

export function isUniqueModelId(value: unknown): value is UniqueModelId {
  if (typeof value !== 'string') return false
  const at = value.indexOf(SEPARATOR)
  return at > 0 && at + SEPARATOR.length < value.length
}

/** Throws on a text that is no unique model id. */
export function parseUniqueModelId(uniqueModelId: string): { providerId: string; modelId: string } {
  if (!isUniqueModelId(uniqueModelId)) throw new Error(`Not a unique model id: "${uniqueModelId}"`)
  const at = uniqueModelId.indexOf(SEPARATOR)
  return { providerId: uniqueModelId.slice(0, at), modelId: uniqueModelId.slice(at + SEPARATOR.length) }
}

export const UniqueModelIdSchema = /* @__PURE__ */ z.custom<UniqueModelId>(
  isUniqueModelId,
  'must be "<provider>::<model>"',
)
