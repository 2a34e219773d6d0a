import {
  type BranchMessage,
  isBlankUserTurn,
  type Message,
  sharedMessageToUIMessage,
} from '@shared/data/message'

import { resolveUniqueModelId, type UiMessage } from '@renderer/services/messages/messageListItem'

/**
 * A topic's messages form a tree; the page shows the branch that leads to its active node. Where a question was answered
 * several times, the messages of that place come along as siblings.
 */

/** By stored message; a message that did not change keeps its form. */
export type ProjectionCache = WeakMap<Message, UiMessage>

/** What the list shows, oldest first. */
export function projectBranchMessagesToUI(
  items: readonly BranchMessage[],
  cache: ProjectionCache = new WeakMap(),
): UiMessage[] {
  return flattenBranchMessages(items).map(({ message, isActiveBranch }) => {
    const known = cache.get(message)
    if (known?.metadata?.isActiveBranch === isActiveBranch) return known
    const plain = sharedMessageToUIMessage(message)
    const projected = { ...plain, metadata: { ...plain.metadata, isActiveBranch } }
    cache.set(message, projected)
    return projected
  })
}

/** False for a question that nobody has written yet. */
export const isRenderableConversationMessage = ({ role, parts, metadata }: UiMessage): boolean =>
  !isBlankUserTurn({ role, parts, status: metadata?.status })

export function uiMessagesToPartsMap(messages: readonly UiMessage[]): Record<string, UiMessage['parts']> {
  return Object.fromEntries(
    messages.filter(({ parts }) => parts.length > 0).map(({ id, parts }) => [id, parts]),
  )
}

/** One answer for each model that answered; the branch goes on from the one that is marked as active. */
export function flattenBranchMessages(
  items: readonly BranchMessage[],
): { message: Message; isActiveBranch: boolean }[] {
  return items.flatMap(({ message, siblingsGroup }) => {
    if (message.role !== 'assistant' || !siblingsGroup?.length) return { message, isActiveBranch: true }
    const buckets = [...bucketAssistantSiblingsByModel([message, ...siblingsGroup]).values()]
    return buckets
      .toSorted((a, b) => compareMessageOrder(getBucketFirstMessage(a), getBucketFirstMessage(b)))
      .map((bucket) => pickDisplayMember(bucket, message.id))
      .map((member) => ({ message: member, isActiveBranch: member === message }))
  })
}

/**
 * Between which messages the reader can switch, by the id of each of them: the versions of a question, or what one model
 * answered again.
 */
export function buildSiblingsMap(items: readonly BranchMessage[]): Record<string, Message[]> {
  const groups = items.flatMap(({ message, siblingsGroup }) => {
    if (!siblingsGroup?.length) return []
    const members = [message, ...siblingsGroup]
    if (message.role !== 'assistant') return [members]
    return [...bucketAssistantSiblingsByModel(members).values()].filter((bucket) => bucket.length > 1)
  })
  return Object.fromEntries(
    groups.flatMap((group) => {
      const ordered = group.toSorted(compareMessageOrder)
      return ordered.map(({ id }) => [id, ordered])
    }),
  )
}

function bucketAssistantSiblingsByModel(members: readonly Message[]): Map<string, Message[]> {
  return Map.groupBy(
    members,
    ({ id, modelId, messageSnapshot }) => resolveUniqueModelId(modelId, messageSnapshot?.model) ?? id,
  )
}

/** By time, as text; messages of one moment by their ids, which grow with time too. */
const compareMessageOrder = (a: Message, b: Message): number =>
  compareText(a.createdAt, b.createdAt) || compareText(a.id, b.id)

const compareText = (a: string, b: string): number => (a < b ? -1 : a > b ? 1 : 0)

const getBucketFirstMessage = (bucket: readonly Message[]): Message =>
  bucket.reduce((first, message) => (compareMessageOrder(message, first) < 0 ? message : first))

/** The one on the branch, else the newest. */
const pickDisplayMember = (bucket: readonly Message[], activeId: string): Message =>
  bucket.find(({ id }) => id === activeId) ??
  bucket.reduce((last, message) => (compareMessageOrder(message, last) > 0 ? message : last))
