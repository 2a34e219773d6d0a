import type { UiMessage } from '@renderer/services/messages/messageListItem'

/** One list from several, without repeats; what a later one says of a message lies over what an earlier one said. */
export function mergeMessagesById(...lists: readonly (readonly UiMessage[])[]): UiMessage[] {
  const merged = new Map<string, UiMessage>()
  for (const message of lists.flat()) {
    const known = merged.get(message.id)
    const metadata =
      known?.metadata || message.metadata ? { ...known?.metadata, ...message.metadata } : undefined
    merged.set(message.id, known ? { ...known, ...message, metadata } : message)
  }
  return [...merged.values()]
}
