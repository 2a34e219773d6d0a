import type { MessagePart } from '@shared/data/message'
import { KeyedMutex } from '@shared/utils/keyedMutex'

import { dataApiService } from '@renderer/services/dataApi/DataApiService'

/** Where the messages of a conversation are kept. */
export interface MessageStore {
  read: (id: string) => Promise<MessagePart[]>
  write: (id: string, parts: MessagePart[]) => Promise<unknown>
}

export const topicMessages: MessageStore = {
  async read(id) {
    const { data } = await dataApiService.get('/messages/:id', { params: { id } })
    return data.parts
  },
  write: (id, parts) => dataApiService.patch('/messages/:id', { params: { id }, body: { data: { parts } } }),
}

export const sessionMessages = (sessionId: string): MessageStore => ({
  async read(messageId) {
    const { data } = await dataApiService.get('/agent-sessions/:sessionId/messages/:messageId', {
      params: { sessionId, messageId },
    })
    return data.parts
  },
  write: (messageId, parts) =>
    dataApiService.patch('/agent-sessions/:sessionId/messages/:messageId', {
      params: { sessionId, messageId },
      body: { data: { parts } },
    }),
})

/** Answers the new parts; the very same list when there is nothing to change. */
export type PartsEdit = (parts: MessagePart[]) => MessagePart[]

const writing = new KeyedMutex()

/**
 * The one way in which a window writes parts of a stored message. Each edit begins with what is stored now, so that none
 * takes back what another one wrote meanwhile: the translation stays when a code block is saved.
 */
export function editMessage(messageId: string, edit: PartsEdit, store = topicMessages): Promise<void> {
  return writing.runExclusive(messageId, async () => {
    const stored = await store.read(messageId)
    const parts = edit(stored)
    if (parts !== stored) await store.write(messageId, parts)
  })
}
