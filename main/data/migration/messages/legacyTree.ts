/** Where a message stands in the tree of its topic. */
export interface LegacyPlace {
  /** Null right below the root. */
  parentId: string | null
  /** 0 outside a group of answers. */
  siblingsGroupId: number
}

interface LegacyMessageLink {
  id: string
  /** The question that the message answers. */
  askId?: string
  /** The answer that was shown of several. */
  foldSelected?: boolean
}

interface LegacyTree {
  places: Map<string, LegacyPlace>
  /** Where the conversation goes on. */
  activeNodeId: string | null
}

/**
 * The earlier generation kept the messages of a topic in a flat list, where answers name their question. Several answers to
 * one question become siblings below it, and the conversation goes on below the one that was shown, or else the last. All
 * else stays a chain. The ids must be unique.
 */
export function buildMessageTree(messages: readonly LegacyMessageLink[]): LegacyTree {
  const places = new Map<string, LegacyPlace>()
  const groups = numberGroups(messages)
  const parentOfGroup = new Map<number, string | null>()
  let end: string | null = null
  let isEndShown = false
  for (const { id, askId = '', foldSelected = false } of messages) {
    const siblingsGroupId = groups.get(askId) ?? 0
    const isFirst = !siblingsGroupId || !parentOfGroup.has(siblingsGroupId)
    // The question may have been deleted.
    if (isFirst) parentOfGroup.set(siblingsGroupId, siblingsGroupId && places.has(askId) ? askId : end)
    const isBesideEnd = end !== null && places.get(end)!.siblingsGroupId === siblingsGroupId
    places.set(id, { parentId: parentOfGroup.get(siblingsGroupId)!, siblingsGroupId })
    // An answer that was asked for later must not lead the conversation away from what has followed meanwhile.
    if (isFirst || (isBesideEnd && (foldSelected || !isEndShown))) {
      end = id
      isEndShown = foldSelected
    }
  }
  return { places, activeNodeId: end }
}

/** By the question that two or more messages answer, in the order of their first answers. */
function numberGroups(messages: readonly LegacyMessageLink[]): Map<string, number> {
  const answers = new Map<string, number>()
  for (const { askId } of messages) if (askId) answers.set(askId, (answers.get(askId) ?? 0) + 1)
  const grouped = [...answers].filter(([, count]) => count > 1)
  return new Map(grouped.map(([askId], index) => [askId, index + 1]))
}
