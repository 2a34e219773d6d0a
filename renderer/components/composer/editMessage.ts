import { type FilePart, filePartToMetadata, type MessagePart, readZentriMeta } from '@shared/data/message'

import { toFileToken } from './attachments/attachment'
import type { ComposerDraft, ComposerDraftToken } from './document/draft'
import { isComposerEditableMessagePart } from './messageParts'
import {
  createComposerFileTokenSourceId,
  getComposerFileTokenSourceId,
  isComposerDraftTokenKind,
  readComposerFileTokenIdSuffix,
} from './tokenPolicy'

/** A sent message as a draft again. */
export interface EditableMessage {
  draft: ComposerDraft
  /** By the source ids of their tokens. They are sent again as they are. */
  fileParts: ReadonlyMap<string, FilePart>
}

export function createEditableMessageDraft(parts: readonly MessagePart[]): EditableMessage {
  const texts = parts.filter((part) => part.type === 'text')
  const text = texts.map((part) => part.text).join('\n\n')
  const tokens = (texts.length === 1 && readZentriMeta(texts[0]!)?.composer?.tokens) || []
  const known = tokens.filter(({ kind }) => isComposerDraftTokenKind(kind)) as ComposerDraftToken[]
  const files = known.filter(({ kind }) => kind === 'file')

  const fileParts = new Map<string, FilePart>()
  const tokenById = new Map<string, ComposerDraftToken>()
  const unnamed: ComposerDraftToken[] = []
  for (const part of parts) {
    const metadata = part.type === 'file' ? filePartToMetadata(part) : undefined
    if (part.type !== 'file' || !metadata) continue
    const meta = readZentriMeta(part)
    const ids = [meta?.fileTokenSourceId, meta?.fileEntryId, metadata.path]
    const free = files.filter(({ id }) => !tokenById.has(id))
    const named = free.find(({ id }) => ids.includes(readComposerFileTokenIdSuffix(id)))
    const token = named ?? (free.length === 1 ? free[0] : undefined)
    const fileTokenSourceId = getComposerFileTokenSourceId(meta) ?? createComposerFileTokenSourceId()
    const { name, origin_name, ext, size, type } = metadata
    const { composerFileKind } = meta ?? {}
    const restored = toFileToken({
      fileTokenSourceId,
      name,
      origin_name,
      ext,
      size,
      type,
      ...(composerFileKind && { composerFileKind }),
      path: metadata.path,
    })
    fileParts.set(fileTokenSourceId, part)
    if (token) tokenById.set(token.id, { ...token, id: restored.id, payload: restored.payload })
    else unnamed.push({ ...restored, index: known.length + unnamed.length, textOffset: text.length })
  }
  const named = known.flatMap((token) => (token.kind === 'file' ? (tokenById.get(token.id) ?? []) : token))
  return { draft: { text, tokens: [...named, ...unnamed] }, fileParts }
}

/** The message with its edited parts; what was made of the old ones is gone, and the rest keeps its place. */
export function replaceComposerEditableMessageParts(
  originalParts: readonly MessagePart[],
  editedParts: readonly MessagePart[],
): MessagePart[] {
  const first = originalParts.find(isComposerEditableMessagePart)
  if (!first) return [...editedParts]
  return originalParts.flatMap((part) => {
    if (part === first) return editedParts
    const isGone =
      isComposerEditableMessagePart(part) ||
      part.type === 'data-translation' ||
      part.type === 'data-knowledge-scope'
    return isGone ? [] : part
  })
}
