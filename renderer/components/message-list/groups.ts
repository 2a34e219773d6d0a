import { useState } from 'react'

import type { MessageListItem } from './types'

/** What stands at one place of the conversation: a question, or all answers to it. */
export type MessageGroup = readonly [key: string, items: readonly MessageListItem[]]

/** Answers belong to their question, so that a group stays the same one when another answer takes the place of its last. */
export function groupMessageListItems(items: readonly MessageListItem[]): Map<string, MessageListItem[]> {
  return Map.groupBy(items, ({ id, role, parentId }) =>
    role === 'assistant' && parentId ? `answers:${parentId}` : id,
  )
}

/** The groups of `items`; what did not change since `previous` stays the same, up to the whole list. */
function stableGroupedMessages(
  items: readonly MessageListItem[],
  previous: readonly MessageGroup[] = [],
): readonly MessageGroup[] {
  const known = new Map(previous.map((group) => [group[0], group]))
  const groups = [...groupMessageListItems(items)].map((group): MessageGroup => {
    const earlier = known.get(group[0])
    return earlier && isSameList(earlier[1], group[1]) ? earlier : group
  })
  return isSameList(previous, groups) ? previous : groups
}

/** The groups of a list whose items come and change. */
export function useStableGroups(items: readonly MessageListItem[]): readonly MessageGroup[] {
  const [known, setKnown] = useState(() => ({ items, groups: stableGroupedMessages(items) }))
  if (known.items === items) return known.groups
  const groups = stableGroupedMessages(items, known.groups)
  setKnown({ items, groups })
  return groups
}

const isSameList = (a: readonly unknown[], b: readonly unknown[]): boolean =>
  a.length === b.length && a.every((item, index) => item === b[index])
