import { fileUrlToPath } from '@shared/data/file'
import {
  type FilePart,
  fileTypeOf,
  type MessagePart,
  readZentriMeta,
  type TextPart,
} from '@shared/data/message'
import { nameOfPath } from '@shared/utils/nameOfPath'

import type { ComposerToken } from '../document/composerToken'
import type { ComposerDraft } from '../document/draft'
import {
  getComposerFileTokenSourceId,
  isComposerDraftTokenKind,
  readComposerFileTokenIdSuffix,
} from '../tokenPolicy'
import { type ComposerClipboardSegment, getTokenFallbackText } from './fragment'

/** A text with its tokens, both as plain text and piece by piece. */
export interface ComposerClipboardProjection {
  plainText: string
  segments: ComposerClipboardSegment[]
  hasToken: boolean
}

type FilePayloads = ReadonlyMap<string, Record<string, unknown>>

export function projectComposerClipboardPartGroup(
  parts: readonly MessagePart[],
): ComposerClipboardProjection {
  const files = new Map(parts.flatMap((part) => (part.type === 'file' ? describeFile(part) : [])))
  return joinProjections(
    parts.flatMap((part) => (part.type === 'text' ? projectTextPart(part, files) : [])),
    '\n\n',
  )
}

/** Those that say nothing are left out. */
export function joinProjections(
  projections: readonly ComposerClipboardProjection[],
  separator: string,
): ComposerClipboardProjection {
  const said = projections.filter(({ plainText }) => plainText.trim() !== '')
  return {
    plainText: said.map(({ plainText }) => plainText).join(separator),
    segments: said.flatMap(({ segments }, index) =>
      index > 0 && separator ? [{ type: 'text' as const, text: separator }, ...segments] : segments,
    ),
    hasToken: said.some(({ hasToken }) => hasToken),
  }
}

function describeFile(part: FilePart): [string, Record<string, unknown>][] {
  const meta = readZentriMeta(part)
  const sourceId = getComposerFileTokenSourceId(meta)
  if (!sourceId || !part.url.startsWith('file:')) return []
  const path = fileUrlToPath(part.url)
  const name = part.filename || nameOfPath(path)
  const ext = /\.[^.\\/]+$/.exec(name)?.[0] ?? ''
  const payload = {
    id: meta?.fileEntryId ?? sourceId,
    fileTokenSourceId: sourceId,
    type: fileTypeOf(part.mediaType, ext.toLowerCase()),
    ...(ext && { ext }),
    name,
    origin_name: name,
    path,
  }
  return [[sourceId, payload]]
}

function projectTextPart(part: TextPart, files: FilePayloads): ComposerClipboardProjection {
  const tokens = readZentriMeta(part)?.composer?.tokens ?? []
  return projectDraft(
    {
      text: part.text,
      tokens: tokens.map((token) => {
        const sourceId = token.kind === 'file' ? readComposerFileTokenIdSuffix(token.id) : undefined
        const file = sourceId && files.get(sourceId)
        return file ? { ...token, payload: { ...file, ...token.payload, path: file['path'] } } : token
      }),
    },
    () => true,
  )
}

export function projectDraft(
  { text, tokens }: ComposerDraft,
  isMeant: (token: ComposerToken) => boolean,
): ComposerClipboardProjection {
  const projection: ComposerClipboardProjection = { plainText: '', segments: [], hasToken: false }
  const addText = (added: string) => {
    if (!added) return
    projection.plainText += added
    const last = projection.segments.at(-1)
    if (last?.type === 'text') last.text += added
    else projection.segments.push({ type: 'text', text: added })
  }
  const inOrder = tokens
    .filter((token) => isComposerDraftTokenKind(token.kind) && token.label && isMeant(token))
    .toSorted((a, b) => a.textOffset - b.textOffset || a.index - b.index)
  let end = 0
  for (const { index: _index, textOffset, ...token } of inOrder) {
    const start = Math.max(end, Math.min(textOffset, text.length))
    addText(text.slice(end, start))
    end = start
    const fallbackText = getTokenFallbackText(token)
    if (fallbackText) {
      projection.plainText += fallbackText
      projection.hasToken = true
      if (token.id) projection.segments.push({ type: 'token', token, fallbackText })
      else projection.segments.push({ type: 'text', text: fallbackText })
    }
    const { promptText } = token
    if (promptText && text.startsWith(promptText, start)) end = start + promptText.length
  }
  addText(text.slice(end))
  return projection
}
