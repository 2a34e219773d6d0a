import type { FilePart, MessagePart } from '@shared/data/message'

import type { ComposerAttachment } from './attachments/attachment'
import { buildFilePartsForAttachments } from './attachments/fileParts'
import { type ComposerDraft, trimComposerDraftBoundaryBlankLines } from './document/draft'
import type { ComposerToken } from './document/composerToken'
import {
  createComposerUserMessageParts,
  withComposerFilePartMeta,
  withKnowledgeScopePart,
} from './messageParts'

/** A message of the user, to be sent now or after the running answer. */
interface ComposedMessage {
  text: string
  userMessageParts: MessagePart[]
}

export const isBlankDraft = ({ text, tokens }: ComposerDraft): boolean =>
  !text.trim() && !tokens.some(({ kind }) => kind === 'file')

interface ComposeOptions {
  /** What an edited message has already. */
  sentFiles?: ReadonlyMap<string, FilePart>
  /** Folders that whoever reads the message reaches by itself. */
  accessiblePaths?: readonly string[]
}

/** Copies the attached files into the file store, where that is needed. */
export async function composeMessage(
  draft: ComposerDraft,
  { sentFiles = new Map(), accessiblePaths }: ComposeOptions = {},
): Promise<ComposedMessage> {
  const trimmed = trimComposerDraftBoundaryBlankLines(draft)
  const attachments = attachmentsOf(trimmed.tokens)
  const added = attachments.filter(({ fileTokenSourceId }) => !sentFiles.has(fileTokenSourceId))
  const addedParts = await buildFilePartsForAttachments(added, accessiblePaths)
  const files = attachments.map((attachment) => {
    const sent = sentFiles.get(attachment.fileTokenSourceId)
    return sent ? withComposerFilePartMeta(sent, attachment) : addedParts[added.indexOf(attachment)]!
  })
  const parts = [...createComposerUserMessageParts(trimmed), ...files]
  return {
    text: trimmed.text,
    userMessageParts: withKnowledgeScopePart(parts, knowledgeBaseIdsOf(trimmed.tokens)),
  }
}

/** Each file once, however often it is named. */
function attachmentsOf(tokens: readonly ComposerToken[]): ComposerAttachment[] {
  const files = tokens.flatMap(({ kind, payload }) =>
    kind === 'file' ? (payload as ComposerAttachment) : [],
  )
  return [...new Map(files.map((file) => [file.fileTokenSourceId, file])).values()]
}

const knowledgeBaseIdsOf = (tokens: readonly ComposerToken[]): string[] => [
  ...new Set(tokens.flatMap(({ kind, id }) => (kind === 'knowledge' ? id.replace(/^knowledge:/, '') : []))),
]
