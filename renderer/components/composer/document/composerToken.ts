import { isRecord } from '@shared/utils/isRecord'
import { parseJSON } from '@shared/utils/parseJson'

import { type ComposerTokenKind, isComposerDraftTokenKind, normalizePromptText } from '../tokenPolicy'

/** A chip in a text that is being written: a file, a quotation, a variable to fill in. */
export interface ComposerToken {
  id: string
  kind: ComposerTokenKind
  label: string
  icon?: string
  description?: string
  /** What the model reads in the chip's place. */
  promptText?: string
  payload?: unknown
}

export const COMPOSER_TOKEN_NODE_NAME = 'composerToken'

/** Reads a token from an editor's node, whose attributes may come from anywhere. */
export function normalizeComposerTokenAttrs(attrs: unknown): ComposerToken {
  const given = isRecord(attrs) ? attrs : {}
  const kind = isComposerDraftTokenKind(given['kind']) ? given['kind'] : 'reference'
  const label = textOf(given['label']) ?? ''
  const token: ComposerToken = { id: textOf(given['id']) ?? label, kind, label }
  const icon = textOf(given['icon'])
  const description = textOf(given['description'])
  const promptText = normalizePromptText(kind, given['promptText'])
  const payload = readPayload(given['payload'])
  if (icon) token.icon = icon
  if (description) token.description = description
  if (promptText) token.promptText = promptText
  if (payload !== undefined) token.payload = payload
  return token
}

const textOf = (value: unknown): string | undefined =>
  typeof value === 'string' && value !== '' ? value : undefined

/** In a pasted document the payload is text. */
function readPayload(value: unknown): unknown {
  const payload = typeof value === 'string' ? parseJSON(value) : value
  return isRecord(payload) ? payload : undefined
}

/** White space that belongs to the token and stands behind its text. */
export function restoredTextSuffixOf({ payload }: ComposerToken): string {
  const suffix = isRecord(payload) ? payload['restoredTextSuffix'] : undefined
  return typeof suffix === 'string' ? suffix : ''
}
