import { KeyedListeners } from '@renderer/services/KeyedListeners'

import type { MessageUiState, MessageUiStateUpdate } from './types'

/**
 * What the views of a message remember of it, such as open cards. It lies outside the components, because a long list
 * takes down what is scrolled away.
 */

const MAX_RECORDS = 2000

/** The least recently used first. */
const records = new Map<string, MessageUiState>()
const listeners = new KeyedListeners()
const EMPTY: MessageUiState = Object.freeze({})

/** The same record until it is updated. */
export function getCachedMessageUiState(messageId: string): MessageUiState {
  const record = records.get(messageId)
  if (!record) return EMPTY
  records.delete(messageId)
  records.set(messageId, record)
  return record
}

/** Fields that the update leaves out stay as they are. */
export function updateCachedMessageUiState(messageId: string, update: MessageUiStateUpdate): void {
  const current = getCachedMessageUiState(messageId)
  const updates = typeof update === 'function' ? update(current) : update
  if (Object.entries(updates).every(([field, value]) => Object.is(current[field], value))) return
  records.delete(messageId)
  records.set(messageId, { ...current, ...updates })
  listeners.tell(messageId)
  dropUnused()
}

export function subscribeMessageUiState(messageId: string, listener: () => void): () => void {
  return listeners.add(messageId, listener)
}

/** Messages on screen keep theirs. */
function dropUnused(): void {
  for (const messageId of records.keys()) {
    if (records.size <= MAX_RECORDS) return
    if (!listeners.has(messageId)) records.delete(messageId)
  }
}
