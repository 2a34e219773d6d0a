import {
  hasClearContextPart,
  isBlankUserTurn,
  type MessageData,
  type MessageTree,
  type MessageTreeNode,
  extractPreview,
  toContentRole,
} from '@shared/data/message'

import type { DbOrTx } from '../db/DbService'
import type { MessageOutline } from '../db/schema'
import { messageQueries } from './messageRows'
import { timestampToISO } from './rows'

/** A message of a topic, as far as its place in the tree is concerned. */
export interface TreeMessage {
  parentId: string
  siblingsGroupId: number
  node: Omit<MessageTreeNode, 'parentId'>
}

export interface TreeView {
  /** Where to start; absent: at the first messages of the topic. */
  startId?: string
  /** The messages from this one up to the root are shown with all their children. */
  activeNodeId: string | null
  /** How many levels of the side branches are shown; -1 shows them whole. */
  depth: number
}

/** Messages that answer the same question are listed together as a group, in the order of `messages`. */
export function buildMessageTree(
  rootId: string,
  messages: readonly TreeMessage[],
  { startId, activeNodeId, depth }: TreeView,
): Pick<MessageTree, 'nodes' | 'siblingsGroups'> {
  const childrenOf = Map.groupBy(messages, (message) => message.parentId)
  const tree: Pick<MessageTree, 'nodes' | 'siblingsGroups'> = { nodes: [], siblingsGroups: [] }
  const listedGroups = new Set<string>()
  const activePath = pathUp(messages, activeNodeId)

  const list = ({ parentId, siblingsGroupId, node }: TreeMessage): void => {
    const members =
      siblingsGroupId === 0
        ? []
        : childrenOf.get(parentId)!.filter((sibling) => sibling.siblingsGroupId === siblingsGroupId)
    if (members.length < 2) {
      tree.nodes.push({ ...node, parentId })
      return
    }
    const group = `${parentId}:${siblingsGroupId}`
    if (listedGroups.has(group)) return
    listedGroups.add(group)
    tree.siblingsGroups.push({ parentId, siblingsGroupId, nodes: members.map((member) => member.node) })
  }

  // A conversation may be thousands of messages deep, too deep for a function that calls itself.
  const start =
    startId === undefined || startId === rootId
      ? childrenOf.get(rootId)
      : messages.filter((message) => message.node.id === startId)
  const waiting = (start ?? []).map((message) => ({ message, level: 0 })).reverse()
  for (let next = waiting.pop(); next; next = waiting.pop()) {
    const { message, level } = next
    const { id } = message.node
    list(message)
    const isActive = activePath.has(id)
    if (!isActive && depth !== -1 && level >= depth) continue
    const children = (childrenOf.get(id) ?? []).map((child) => ({
      message: child,
      level: isActive ? 0 : level + 1,
    }))
    waiting.push(...children.reverse())
  }
  return tree
}

function pathUp(messages: readonly TreeMessage[], activeNodeId: string | null): Set<string> {
  const parentOf = new Map(messages.map(({ node, parentId }) => [node.id, parentId]))
  const path = new Set<string>()
  for (let id = activeNodeId ?? undefined; id !== undefined; id = parentOf.get(id)) path.add(id)
  return path
}

/** All messages of a topic but the root, oldest first. */
export function readTreeMessages(db: DbOrTx, topicId: string): TreeMessage[] {
  const { treeOfTopic, byId } = messageQueries(db)
  const rows = treeOfTopic.all({ topicId })
  const parentIds = new Set(rows.map((row) => row.parentId))
  return rows.map((row) => {
    const { id, parentId, siblingsGroupId, role, status, modelId, createdAt } = row
    const { preview, isContextBoundary, isBlank } = row.outline ?? outlineOf(byId.get({ id })!.data)
    const hasChildren = parentIds.has(id)
    return {
      parentId: parentId!,
      siblingsGroupId,
      node: {
        id,
        role: role === 'system' ? 'assistant' : toContentRole(role),
        ...(isContextBoundary && { isContextBoundary }),
        ...(!hasChildren &&
          isBlank &&
          isBlankUserTurn({ role, status, parts: [] }) && { isAwaitingInput: true }),
        preview,
        modelId,
        status,
        createdAt: timestampToISO(createdAt),
        hasChildren,
      },
    }
  })
}

export function outlineOf({ parts }: MessageData): MessageOutline {
  return {
    preview: extractPreview(parts),
    ...(hasClearContextPart(parts) && { isContextBoundary: true }),
    ...(isBlankUserTurn({ role: 'user', parts }) && { isBlank: true }),
  }
}
