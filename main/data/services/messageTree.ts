import {
  hasClearContextPart,
  isBlankUserTurn,
  type MessageTree,
  type MessageTreeNode,
  extractPreview,
  toContentRole,
} from '@shared/data/message'

import type { DbOrTx } from '../db/DbService'
import { idList } from './database'
import { messageQueries, type MessageRow } from './messageRows'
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
  const start = startId === undefined ? childrenOf.get(rootId) : messages.filter((m) => m.node.id === startId)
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
  const rows = messageQueries(db).treeOfTopic.all({ topicId })
  const parentIds = new Set(rows.map((row) => row.parentId))
  const gistOf = readGists(db, rows)
  return rows.map((row) => ({
    parentId: row.parentId!,
    siblingsGroupId: row.siblingsGroupId,
    node: messageToTreeNode(row, gistOf.get(row.id)!, parentIds.has(row.id)),
  }))
}

type TreeRow = Pick<MessageRow, 'id' | 'role' | 'modelId' | 'status' | 'createdAt'>

function messageToTreeNode(row: TreeRow, gist: Gist, hasChildren: boolean): TreeMessage['node'] {
  return {
    id: row.id,
    role: row.role === 'system' ? 'assistant' : toContentRole(row.role),
    ...(gist.isContextBoundary && { isContextBoundary: true }),
    ...(gist.isBlank && !hasChildren && { isAwaitingInput: true }),
    preview: gist.preview,
    modelId: row.modelId,
    status: row.status,
    createdAt: timestampToISO(row.createdAt),
    hasChildren,
  }
}

/** What the tree shows of a message's content. */
interface Gist {
  updatedAt: number
  preview: string
  isContextBoundary: boolean
  isBlank: boolean
}

/**
 * The tree of a topic is read again after every turn, and parsing the content of a long topic takes longer
 * than a frame. So the gists are kept, and only those of changed messages are made anew.
 */
const keptGists = new Map<string, Gist>()
const MAX_KEPT_GISTS = 20_000

function readGists(db: DbOrTx, rows: readonly { id: string; updatedAt: number }[]): Map<string, Gist> {
  const now = Date.now()
  const gists = new Map<string, Gist>()
  const changedIds: string[] = []
  for (const { id, updatedAt } of rows) {
    const kept = keptGists.get(id)
    if (kept?.updatedAt === updatedAt) gists.set(id, kept)
    else changedIds.push(id)
  }
  if (keptGists.size + changedIds.length > MAX_KEPT_GISTS) keptGists.clear()
  const changed = messageQueries(db).contents.all({ ids: idList(changedIds) })
  for (const { id, updatedAt, role, status, data } of changed) {
    const gist = {
      updatedAt,
      preview: extractPreview(data.parts),
      isContextBoundary: hasClearContextPart(data.parts),
      isBlank: isBlankUserTurn({ role, status, parts: data.parts }),
    }
    gists.set(id, gist)
    // A message may change twice in one millisecond; its time tells only from the next one on.
    if (updatedAt < now) keptGists.set(id, gist)
  }
  return gists
}
