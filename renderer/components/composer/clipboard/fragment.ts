import { isRecord } from '@shared/utils/isRecord'
import { parseJSON } from '@shared/utils/parseJson'

import { uuid } from '@renderer/components/kit'

import type { ComposerAttachment } from '../attachments/attachment'
import type { ComposerToken } from '../document/composerToken'
import {
  isComposerDraftTokenKind,
  isComposerFileTokenPathLike,
  isComposerPromptTokenKind,
  readComposerFileTokenIdSuffix,
} from '../tokenPolicy'
import { registerFileRestorationHandle, resolveFileRestorationHandle } from './fileHandles'
import { knowledgeMarkerOf, skillMarkerOf } from './messageText'

/**
 * Copied text with its tokens, for the composer of the same window. Anybody can put such a thing on the clipboard, so
 * whatever is read from it is checked: it names no paths, and what a token says to the model counts only when this
 * window has written it.
 */

export const COMPOSER_FRAGMENT_TYPE = 'web application/x-zentri-composer-fragment+json'
const VERSION = 1
const MAX_FRAGMENT_LENGTH = 500_000

interface TokenSegment {
  type: 'token'
  token: ComposerToken
  /** The token as text, for every place that knows no tokens. */
  fallbackText: string
}
export type ComposerClipboardSegment = { type: 'text'; text: string } | TokenSegment

export interface ComposerClipboardFragment {
  version: number
  segments: ComposerClipboardSegment[]
}

export function getTokenFallbackText(token: ComposerToken): string {
  const { kind, promptText, description, label } = token
  if (kind === 'skill') return skillMarkerOf(token)
  if (kind === 'knowledge') return knowledgeMarkerOf(token)
  // Only the model reads all that was said there.
  if (kind === 'reference') return label
  const said = kind === 'quote' || kind === 'promptVariable' ? description : undefined
  return promptText || said || label
}

const saysSomething = ({ kind, promptText }: ComposerToken) =>
  isComposerPromptTokenKind(kind) && Boolean(promptText)

/** Those that this window has written into fragments. */
const trustedNonces = new Set<string>()

// ---- writing ----------------------------------------------------------------------------------------------

export function createComposerClipboardFragment(segments: readonly ComposerClipboardSegment[]): string {
  const written = segments.flatMap((segment): ComposerClipboardSegment[] => {
    if (segment.type === 'text') return segment.text ? [segment] : []
    const token = sanitizeToken(segment.token, createFilePayload)
    if (typeof token === 'object') return [{ ...segment, token }]
    return segment.fallbackText ? [{ type: 'text', text: segment.fallbackText }] : []
  })
  const needsNonce = written.some((segment) => segment.type === 'token' && saysSomething(segment.token))
  const nonce = needsNonce ? uuid() : undefined
  if (nonce) trustedNonces.add(nonce)
  return JSON.stringify({ version: VERSION, segments: written, nonce })
}

function createFilePayload({ id, label, payload }: ComposerToken): Record<string, unknown> | undefined {
  if (!isRecord(payload)) return undefined
  const shown = pickDisplayFields(payload)
  const sourceId = readComposerFileTokenIdSuffix(id)
  const { path } = payload
  if (!sourceId || payload['fileTokenSourceId'] !== sourceId || typeof path !== 'string' || !path)
    return shown
  const file = { name: label, origin_name: label, ext: '', size: 0, type: 'other', ...payload }
  return { ...shown, handle: registerFileRestorationHandle(file as unknown as ComposerAttachment) }
}

// ---- reading ----------------------------------------------------------------------------------------------

export function readComposerClipboardFragment(
  value: string | undefined,
): ComposerClipboardFragment | undefined {
  if (!value || value.length > MAX_FRAGMENT_LENGTH) return undefined
  const fragment = parseJSON(value)
  if (!isRecord(fragment) || fragment['version'] !== VERSION || !Array.isArray(fragment['segments'])) {
    return undefined
  }
  const isTrusted = trustedNonces.has(String(fragment['nonce']))
  const segments = fragment['segments'].map((segment: unknown) => sanitizeSegment(segment, isTrusted))
  return segments.every((segment) => segment !== undefined) ? { version: VERSION, segments } : undefined
}

function sanitizeSegment(segment: unknown, isTrusted: boolean): ComposerClipboardSegment | undefined {
  if (!isRecord(segment)) return undefined
  const { type, text, token: given, fallbackText } = segment
  if (type === 'text') return typeof text === 'string' && text ? { type, text } : undefined
  if (type !== 'token' || typeof fallbackText !== 'string' || !fallbackText) return undefined
  const token = sanitizeToken(given, ({ payload }) =>
    isRecord(payload) ? { ...pickDisplayFields(payload), ...pick(payload, ['handle'], 'string') } : undefined,
  )
  const asText = { type: 'text', text: fallbackText } as const
  if (token === 'unsafe') return asText
  if (!token) return undefined
  return saysSomething(token) && !isTrusted ? asText : { type, token, fallbackText }
}

/** "unsafe" for a file whose name is a path or an address. */
function sanitizeToken(
  value: unknown,
  makeFilePayload: (token: ComposerToken) => Record<string, unknown> | undefined,
): ComposerToken | 'unsafe' | undefined {
  if (!isRecord(value)) return undefined
  const { id, kind, label } = value
  if (
    typeof id !== 'string' ||
    !id ||
    typeof label !== 'string' ||
    !label ||
    !isComposerDraftTokenKind(kind)
  ) {
    return undefined
  }
  if (kind === 'file' && isComposerFileTokenPathLike(readComposerFileTokenIdSuffix(id) ?? id)) return 'unsafe'
  const token: ComposerToken = { id, kind, label, ...pick(value, ['description', 'promptText'], 'string') }
  const payload = kind === 'file' ? makeFilePayload({ ...token, payload: value['payload'] }) : undefined
  return payload ? { ...token, payload } : token
}

const pickDisplayFields = (payload: Record<string, unknown>) => ({
  ...pick(payload, ['type', 'ext', 'name', 'origin_name'], 'string'),
  ...pick(payload, ['size'], 'number'),
})

const pick = (record: Record<string, unknown>, names: readonly string[], type: 'string' | 'number') =>
  Object.fromEntries(
    names.flatMap((name) =>
      typeof record[name] === type && record[name] !== '' ? [[name, record[name]]] : [],
    ),
  )

/** The copied file again, when it was copied in this window and not long ago. */
export function createComposerAttachmentFromComposerClipboardToken({
  kind,
  id,
  payload,
}: ComposerToken): ComposerAttachment | undefined {
  const handle = isRecord(payload) ? payload['handle'] : undefined
  const sourceId = readComposerFileTokenIdSuffix(id)
  if (kind !== 'file' || typeof handle !== 'string' || !sourceId) return undefined
  return resolveFileRestorationHandle(handle, sourceId)
}
