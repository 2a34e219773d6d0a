import {
  type FilePart,
  KNOWLEDGE_SCOPE_PART_TYPE,
  type MessagePart,
  type TextPart,
  withZentriMeta,
} from '@shared/data/message'

import type { ComposerAttachment } from './attachments/attachment'
import { type ComposerDraft, createComposerMessageSnapshot } from './document/draft'

/** How a draft becomes a message of the user. */

export function createComposerUserMessageParts(draft: ComposerDraft): MessagePart[] {
  const text: TextPart = { type: 'text', text: draft.text }
  const composer = createComposerMessageSnapshot(draft)
  return [composer ? withZentriMeta(text, { composer }) : text]
}

/** Notes which attachment the part was made from, so that its chip finds it again. */
export function withComposerFilePartMeta(
  part: FilePart,
  { fileTokenSourceId, composerFileKind }: Pick<ComposerAttachment, 'fileTokenSourceId' | 'composerFileKind'>,
  fileEntryId?: string,
): FilePart {
  return withZentriMeta(part, {
    ...(fileEntryId !== undefined && { fileEntryId }),
    fileTokenSourceId,
    ...(composerFileKind && { composerFileKind }),
  })
}

/** Names the knowledge bases that the turn may search, in place of any that were named before. */
export function withKnowledgeScopePart(parts: MessagePart[], baseIds: readonly string[]): MessagePart[] {
  const others = parts.filter((part) => part.type !== KNOWLEDGE_SCOPE_PART_TYPE)
  if (baseIds.length === 0) return others
  return [...others, { type: KNOWLEDGE_SCOPE_PART_TYPE, data: { baseIds: [...baseIds] } }]
}

/** What an edit of the message writes anew. */
export const isComposerEditableMessagePart = (part: MessagePart): part is TextPart | FilePart =>
  part.type === 'text' || part.type === 'file'
