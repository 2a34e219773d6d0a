import type { BranchMessage, Message } from '@shared/data/message'

import type { UiMessage } from '@renderer/services/messages/messageListItem'
import { isDeepEqual } from '@renderer/services/shareStructure'

import type { BranchView } from './TopicBranch'

/**
 * Messages that the main process has just stored, in the form in which they would be read: the list shows them at once,
 * and reads them a moment later.
 */

export function reservedUIMessageToBranchMessage(
  topicId: string,
  { id, role, parts, metadata = {} }: UiMessage,
): BranchMessage {
  const { createdAt = new Date().toISOString(), turnOptions } = metadata
  const isPlaceholder = role === 'assistant' && !parts?.length
  const message: Message = {
    id,
    topicId,
    parentId: metadata.parentId ?? null,
    role,
    data: { parts: parts ?? [], ...(turnOptions && { turnOptions }) },
    searchableText: '',
    status: metadata.status ?? (isPlaceholder ? 'pending' : 'success'),
    siblingsGroupId: metadata.siblingsGroupId ?? 0,
    modelId: metadata.modelId ?? null,
    messageSnapshot: metadata.messageSnapshot ?? null,
    stats: metadata.stats ?? null,
    compactionSummary: null,
    createdAt,
    updatedAt: createdAt,
  }
  return { message }
}

/**
 * The branch that goes on with these messages. Each stands below its parent; what stood there before becomes a sibling or
 * makes way. A message whose parent isn't known is left out.
 */
export function addToBranch(
  { items, hasOlder }: Pick<BranchView, 'items' | 'hasOlder'>,
  added: readonly Message[],
): BranchMessage[] {
  const path = [...items]
  const isAdded = (item: BranchMessage | undefined) => added.some(({ id }) => id === item?.message.id)
  for (const message of added) {
    const known = path.findIndex((item) => item.message.id === message.id)
    if (known >= 0) {
      path[known] = rewrite(path[known]!, message)
      continue
    }
    const end = path.findIndex((item) => item.message.id === message.parentId) + 1
    // The first message hangs below the root, which nobody reads.
    const isFirst = !hasOlder && (path[0]?.message.parentId ?? message.parentId) === message.parentId
    if (end === 0 && !isFirst) continue
    const replaced = path[end]
    const siblingsOf = ({ message: other, siblingsGroup = [] }: BranchMessage) => [...siblingsGroup, other]
    if (replaced && isAdded(replaced)) {
      // Several models answer, and the branch goes on from the first.
      path[end] = { ...replaced, siblingsGroup: [...(replaced.siblingsGroup ?? []), message] }
    } else if (
      replaced &&
      message.siblingsGroupId &&
      replaced.message.siblingsGroupId === message.siblingsGroupId
    ) {
      path.splice(end, Infinity, { message, siblingsGroup: siblingsOf(replaced) })
    } else {
      path.splice(end, Infinity, { message })
    }
  }
  return path
}

/** A question that was reserved has got its text. */
function rewrite(item: BranchMessage, message: Message): BranchMessage {
  return isDeepEqual(item.message.data.parts, message.data.parts) ? item : { ...item, message }
}

/**
 * The branch with what was shown of answers that are read next. Parts that turn out to be stored as they were shown then
 * stay the same objects, and their views aren't drawn again.
 */
export function keepShownParts(
  items: readonly BranchMessage[],
  answers: readonly UiMessage[],
): BranchMessage[] {
  const shown = new Map(answers.map(({ id, parts }) => [id, parts]))
  const keep = (message: Message): Message => {
    const parts = shown.get(message.id)
    return parts ? { ...message, data: { ...message.data, parts } } : message
  }
  return items.map((item) => {
    const { message, siblingsGroup } = item
    if (!shown.has(message.id) && !siblingsGroup?.some(({ id }) => shown.has(id))) return item
    return { message: keep(message), ...(siblingsGroup && { siblingsGroup: siblingsGroup.map(keep) }) }
  })
}
