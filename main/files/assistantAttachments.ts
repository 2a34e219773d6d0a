import { type MessagePart, readZentriMeta } from '@shared/data/message'

/** A stored file that a conversation mentions, and the name by which a model asks for it. */
export interface AssistantFileAttachment {
  fileEntryId: string
  handle: string
  displayName: string
}

/** The files of the messages, each once; what comes first gives it its name. */
export function collectAssistantFileAttachments(
  messages: readonly { parts?: readonly MessagePart[] }[] = [],
): AssistantFileAttachment[] {
  const attachments = new Map<string, AssistantFileAttachment>()
  for (const part of messages.flatMap((message) => message.parts ?? [])) {
    const fileEntryId = part.type === 'file' ? readZentriMeta(part)?.fileEntryId : undefined
    if (part.type !== 'file' || !fileEntryId || attachments.has(fileEntryId)) continue
    const displayName = part.filename?.trim() || 'file'
    attachments.set(fileEntryId, { fileEntryId, handle: toAttachmentHandle(fileEntryId), displayName })
  }
  return [...attachments.values()]
}

/** The end of an id is its random part: short enough for a model to repeat without a slip. */
const toAttachmentHandle = (fileEntryId: string) => `file-${fileEntryId.slice(-12)}`
