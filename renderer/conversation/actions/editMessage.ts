import type { MessagePart } from '@shared/data/message'
import { KeyedMutex } from '@shared/utils/keyedMutex'

import { dataApiService } from '@renderer/services/dataApi/DataApiService'

/** Answers the new parts; the very same list when there is nothing to change. */
export type PartsEdit = (parts: MessagePart[]) => MessagePart[]

const writing = new KeyedMutex()

/**
 * The one way in which a window writes parts of a stored message. Each edit begins with what is stored now, so that none
 * takes back what another one wrote meanwhile: the translation stays when a code block is saved.
 */
export function editMessage(messageId: string, edit: PartsEdit): Promise<void> {
  return writing.runExclusive(messageId, async () => {
    const params = { id: messageId }
    const { data } = await dataApiService.get('/messages/:id', { params })
    const parts = edit(data.parts)
    if (parts !== data.parts)
      await dataApiService.patch('/messages/:id', { params, body: { data: { parts } } })
  })
}
