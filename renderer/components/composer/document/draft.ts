import { FileTypeSchema } from '@shared/data/file'
import {
  type ComposerMessageSnapshot,
  type ComposerMessageToken,
  type ComposerMessageTokenKind,
} from '@shared/data/message'
import { clamp } from '@shared/utils/clamp'
import { isRecord } from '@shared/utils/isRecord'

import { isComposerMessageTokenKind } from '../tokenPolicy'
import type { ComposerToken } from './composerToken'

/** What is being written: exactly the text that goes to the model, and where the chips stand in it. */
export interface ComposerDraft {
  text: string
  tokens: ComposerDraftToken[]
}

export interface ComposerDraftToken extends ComposerToken {
  /** The place among the draft's tokens. */
  index: number
  /** Where the token's own text begins. */
  textOffset: number
}

/** The draft without some tokens and what they say. */
export function excludeComposerDraftTokens(
  draft: ComposerDraft,
  shouldExclude: (token: ComposerDraftToken) => boolean,
): ComposerDraft {
  const { text, tokens } = draft
  const excluded = tokens.filter(shouldExclude)
  if (excluded.length === 0) return draft

  const cuts: { start: number; end: number }[] = []
  const ranges = excluded.map(({ textOffset, promptText }) => {
    const start = clamp(textOffset, 0, text.length)
    if (!promptText || !text.startsWith(promptText, start)) return { start, end: start }
    const end = start + promptText.length
    return { start, end: text[end] === ' ' ? end + 1 : end }
  })
  for (const range of ranges.filter(({ start, end }) => end > start).toSorted((a, b) => a.start - b.start)) {
    const last = cuts.at(-1)
    if (last && range.start <= last.end) last.end = Math.max(last.end, range.end)
    else cuts.push(range)
  }

  const cutBefore = (offset: number) =>
    cuts.reduce((length, { start, end }) => length + Math.max(0, Math.min(end, offset) - start), 0)
  const kept = cuts.map(({ start }, index) => text.slice(cuts[index - 1]?.end ?? 0, start))
  return {
    text: [...kept, text.slice(cuts.at(-1)?.end ?? 0)].join(''),
    tokens: tokens
      .filter((token) => !excluded.includes(token))
      .map((token, index) => {
        const offset = Math.max(0, token.textOffset)
        return { ...token, index, textOffset: offset - cutBefore(offset) }
      }),
  }
}

/** One below the other. */
export function joinDrafts(first: ComposerDraft, second: ComposerDraft): ComposerDraft {
  const isEmpty = ({ text, tokens }: ComposerDraft) => !text && tokens.length === 0
  if (isEmpty(first) || isEmpty(second)) return isEmpty(first) ? second : first
  const start = first.text.length + 1
  return {
    text: `${first.text}\n${second.text}`,
    tokens: [
      ...first.tokens,
      ...second.tokens.map((token) => ({
        ...token,
        index: token.index + first.tokens.length,
        textOffset: token.textOffset + start,
      })),
    ],
  }
}

/** Each line from its start to the end of what it says, without its line end. */
function getComposerLineRanges(text: string): { start: number; contentEnd: number }[] {
  let start = 0
  return text.split('\n').map((line) => {
    const range = { start, contentEnd: start + line.replace(/\r$/, '').length }
    start += line.length + 1
    return range
  })
}

/** The draft without the empty lines around it; a line that holds a chip isn't empty. */
export function trimComposerDraftBoundaryBlankLines(draft: ComposerDraft): ComposerDraft {
  const { text, tokens } = draft
  const spans = tokens.map(({ textOffset, promptText = '' }) => {
    const start = clamp(textOffset, 0, text.length)
    return { start, end: clamp(start + promptText.length, 0, text.length) }
  })
  const lines = getComposerLineRanges(text).filter(
    ({ start, contentEnd }) =>
      text.slice(start, contentEnd).trim() !== '' ||
      spans.some((span) => span.start <= contentEnd && span.end >= start),
  )
  if (lines.length === 0) return text ? { text: '', tokens: [] } : draft
  const start = lines[0]!.start
  const trimmed = text.slice(start, lines.at(-1)!.contentEnd)
  if (trimmed === text) return draft
  return {
    text: trimmed,
    tokens: tokens.map((token) => ({
      ...token,
      textOffset: clamp(token.textOffset - start, 0, trimmed.length),
    })),
  }
}

// ---- what a sent message keeps --------------------------------------------------------------------------

const COMPOSER_MESSAGE_SNAPSHOT_VERSION = 1

/** The chips of a message, so that they can be shown and edited again; undefined when it has none. */
export function createComposerMessageSnapshot({
  tokens,
}: ComposerDraft): ComposerMessageSnapshot | undefined {
  const kept = tokens.filter((token): token is typeof token & { kind: ComposerMessageTokenKind } =>
    isComposerMessageTokenKind(token.kind),
  )
  if (kept.length === 0) return undefined
  return {
    version: COMPOSER_MESSAGE_SNAPSHOT_VERSION,
    tokens: kept.map(({ payload: _payload, ...token }) => {
      const payload = createDisplayFileTokenPayload({ ...token, payload: _payload })
      return payload ? { ...token, payload } : token
    }),
  }
}

/** What a file's chip shows. Where the file lies is nobody's business but this computer's. */
function createDisplayFileTokenPayload({
  kind,
  payload,
}: Pick<ComposerToken, 'kind' | 'payload'>): ComposerMessageToken['payload'] {
  if (kind !== 'file' || !isRecord(payload)) return undefined
  const texts = (['ext', 'name', 'origin_name'] as const).flatMap((field) => {
    const value = payload[field]
    return typeof value === 'string' && value ? [[field, value]] : []
  })
  const { success, data: type } = FileTypeSchema.safeParse(payload['type'])
  const { size } = payload
  const shown = {
    ...(success && { type }),
    ...Object.fromEntries(texts),
    ...(typeof size === 'number' && { size }),
  }
  return Object.keys(shown).length > 0 ? shown : undefined
}
