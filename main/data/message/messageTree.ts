import {
  hasClearContextPart,
  isBlankUserTurn,
  type MessageData,
  type MessageTree,
  type MessageTreeNode,
  extractPreview,
  toContentRole,
} from '@shared/data/message'

import { shareThread } from '../../core/shareThread'
import type { DbOrTx } from '../db/DbService'
import { timestampToISO } from '../db/rows'
import type { MessageOutline } from '../db/schema'
import { messageQueries } from './messageRows'

/** How many messages are worked on before others get a turn. */
const SLICE = 500

/** A message of a topic, as far as its place in the tree is concerned. */
type TreeMessage = Awaited<ReturnType<typeof readTreeMessages>>[number]

interface TreeView {
  /** Where to start; absent: at the first messages of the topic. */
  startId?: string
  /** The messages from this one up to the root are shown with all their children. */
  activeNodeId: string | null
  /** How many levels of the side branches are shown; -1 shows them whole. */
  depth: number
}

/** Messages that answer the same question are listed together as a group, in the order of `messages`. */
export async function buildMessageTree(
  rootId: string,
  messages: readonly TreeMessage[],
  { startId, activeNodeId, depth }: TreeView,
): Promise<Pick<MessageTree, 'nodes' | 'siblingsGroups'>> {
  const childrenOf = Map.groupBy(messages, (message) => message.parentId)
  const tree: Pick<MessageTree, 'nodes' | 'siblingsGroups'> = { nodes: [], siblingsGroups: [] }
  const listedGroups = new Set<string>()
  const activePath = pathUp(messages, activeNodeId)
  const toNode = (message: TreeMessage) => messageToTreeNode(message, childrenOf.has(message.id))

  const list = (message: TreeMessage): void => {
    const { parentId, siblingsGroupId } = message
    const members =
      siblingsGroupId === 0
        ? []
        : childrenOf.get(parentId)!.filter((sibling) => sibling.siblingsGroupId === siblingsGroupId)
    if (members.length < 2) {
      tree.nodes.push(toNode(message))
      return
    }
    const group = `${parentId}:${siblingsGroupId}`
    if (listedGroups.has(group)) return
    listedGroups.add(group)
    const nodes = members.map((member) => {
      const { parentId: _, ...node } = toNode(member)
      return node
    })
    tree.siblingsGroups.push({ parentId, siblingsGroupId, nodes })
  }

  // A conversation may be thousands of messages deep, too deep for a function that calls itself.
  const start =
    startId === undefined || startId === rootId
      ? childrenOf.get(rootId)
      : messages.filter((message) => message.id === startId)
  const waiting = (start ?? []).map((message) => ({ message, level: 0 })).reverse()
  for (let next = waiting.pop(); next; next = waiting.pop()) {
    const { message, level } = next
    const { id } = message
    list(message)
    if (tree.nodes.length % SLICE === 0) await shareThread()
    const isActive = activePath.has(id)
    if (!isActive && depth !== -1 && level >= depth) continue
    for (const child of childrenOf.get(id)?.toReversed() ?? []) {
      waiting.push({ message: child, level: isActive ? 0 : level + 1 })
    }
  }
  return tree
}

function pathUp(messages: readonly TreeMessage[], activeNodeId: string | null): Set<string> {
  const parentOf = new Map(messages.map(({ id, parentId }) => [id, parentId]))
  const path = new Set<string>()
  for (let id = activeNodeId ?? undefined; id !== undefined; id = parentOf.get(id)) path.add(id)
  return path
}

function messageToTreeNode(message: TreeMessage, hasChildren: boolean): MessageTreeNode {
  const { id, parentId, modelId, status, outline } = message
  const node: MessageTreeNode = {
    id,
    parentId,
    role: message.role === 'system' ? 'assistant' : toContentRole(message.role),
    preview: outline.preview,
    modelId,
    status,
    createdAt: timestampToISO(message.createdAt),
    hasChildren,
  }
  if (outline.isContextBoundary) node.isContextBoundary = true
  if (!hasChildren && outline.isBlank && isBlankUserTurn({ ...message, parts: [] }))
    node.isAwaitingInput = true
  return node
}

/** All messages of a topic but the root, oldest first. There may be many thousand, so others have their turn in between. */
export async function readTreeMessages(db: DbOrTx, topicId: string) {
  const { treeOfTopic, content } = messageQueries(db)
  const messages: (TreeRow & { parentId: string; outline: MessageOutline })[] = []
  for (let after = { createdAt: 0, id: '' }; ; await shareThread()) {
    const rows = treeOfTopic.all({ topicId, ...after, count: SLICE })
    for (const row of rows) {
      if (!row.outline) {
        await shareThread()
        const stored = content.get({ id: row.id })
        if (!stored) continue // Deleted meanwhile.
        row.outline = outlineOf(stored.data)
      }
      messages.push(row as (typeof messages)[number])
    }
    if (rows.length < SLICE) return messages
    after = rows.at(-1)!
  }
}

type TreeRow = ReturnType<ReturnType<typeof messageQueries>['treeOfTopic']['all']>[number]

export function outlineOf({ parts }: MessageData): MessageOutline {
  return {
    preview: extractPreview(parts),
    ...(hasClearContextPart(parts) && { isContextBoundary: true }),
    ...(isBlankUserTurn({ role: 'user', parts }) && { isBlank: true }),
  }
}
