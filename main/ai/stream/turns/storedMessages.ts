import { type Message, sharedMessageToUIMessage, type StoredUIMessage } from '@shared/data/message'

/** The form in which a window shows a message before it has read it. */
export function toReservedUIMessage(message: Message): StoredUIMessage {
  const { metadata, ...shown } = sharedMessageToUIMessage(message)
  return { ...shown, metadata: { ...metadata, isActiveBranch: true } }
}
