import { useMessageListState } from './context'
import type { MessageListItem, MessageListState } from './types'

/** False for an answer whose question was deleted: there is nothing that could be answered again. */
export const useIsAnswerable = ({ role, parentId }: Pick<MessageListItem, 'role' | 'parentId'>): boolean =>
  useMessageListState(({ messages, hasOlder }) => {
    if (role !== 'assistant' || !parentId) return true
    const parentRole = readRoles(messages).get(parentId)
    return parentRole ? parentRole === 'user' : hasOlder
  }) ?? true

/** Every message asks, and the list keeps its identity while an answer comes. */
const known = new WeakMap<MessageListState['messages'], Map<string, MessageListItem['role']>>()

function readRoles(messages: MessageListState['messages']) {
  const roles = known.get(messages) ?? new Map(messages.map(({ id, role }) => [id, role]))
  known.set(messages, roles)
  return roles
}
