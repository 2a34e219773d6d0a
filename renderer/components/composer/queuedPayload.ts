import type { MessagePart } from '@shared/data/message'

import type { ComposerAttachment } from './attachments'
import { type ComposerDraft, trimComposerDraftBoundaryBlankLines } from './document/draft'
import { createComposerUserMessageParts, hasUnsyncedComposerAttachments } from './messageParts'
import { getComposerTokenIds } from './tokenPolicy'

/** One message of the user, to be sent now or after the running answer. */
export interface ComposerQueuedPayload {
  text: string
  attachments?: ComposerAttachment[]
  userMessageParts: MessagePart[]
}

interface PayloadOptions<Extra> {
  /** All attachments of the composer. */
  files: readonly ComposerAttachment[]
  fileTokenId: (attachment: ComposerAttachment) => string
  /** Attachments alone will not do. */
  requireText?: boolean
  extra?: (tokenIds: ReadonlySet<string>, attachedFiles: readonly ComposerAttachment[]) => Extra
}

/** Undefined when there is nothing to send, or not yet. */
export function buildComposerQueuedPayload<Extra extends object = object>(
  draft: ComposerDraft,
  { files, fileTokenId, requireText = false, extra }: PayloadOptions<Extra>,
): (ComposerQueuedPayload & Partial<Extra>) | undefined {
  const trimmed = trimComposerDraftBoundaryBlankLines(draft)
  const hasText = trimmed.text.trim() !== ''
  const tokenIds = getComposerTokenIds(trimmed.tokens)
  // Who deletes the chip deletes the attachment.
  const attachments = files.filter((file) => tokenIds.has(fileTokenId(file)))
  if (hasUnsyncedComposerAttachments(files, attachments)) return undefined
  if (!hasText && (requireText || attachments.length === 0)) return undefined
  return {
    text: hasText ? trimmed.text : '',
    ...(attachments.length > 0 && { attachments }),
    userMessageParts: createComposerUserMessageParts(trimmed),
    ...extra?.(tokenIds, attachments),
  } as ComposerQueuedPayload & Partial<Extra>
}
