import type { MessageTree, MessageTreeNode } from '@shared/data/message'

/** One message as the map shows it. */
export interface FlowNode extends Omit<MessageTreeNode, 'hasChildren'> {
  x: number
  y: number
  isActive: boolean
  isOnActivePath: boolean
}

export interface FlowGraph {
  nodes: FlowNode[]
  byId: ReadonlyMap<string, FlowNode>
  activeNodeId: string | null
}

export const CARD = { width: 220, height: 112 } as const
/** So narrow that the next branch looks in at the edge of the pane, which has room for one card. */
const GAP = { column: 16, row: 72 } as const

type TreeNode = Omit<MessageTreeNode, 'hasChildren'>

/** What has come of an answer that isn't stored yet. */
export interface LiveNode extends TreeNode {
  status: 'pending'
}

/** The messages of a topic with their places: each branch has a column, and the first one stands below its parent. */
export function buildFlowGraph(
  { nodes, siblingsGroups, activeNodeId }: MessageTree,
  live: readonly LiveNode[] = [],
): FlowGraph {
  const stored: TreeNode[] = [
    ...nodes,
    ...siblingsGroups.flatMap(({ parentId, nodes: members }) =>
      members.map((member) => ({ ...member, parentId })),
    ),
  ]
  const byId = new Map<string, TreeNode>(stored.map((node) => [node.id, node]))
  for (const node of live) {
    const known = byId.get(node.id)
    byId.set(
      node.id,
      known ? { ...known, status: node.status, preview: node.preview || known.preview } : node,
    )
  }
  const activePath = collectActivePath(activeNodeId, byId)
  const placed = place([...byId.values()]).map(({ node, column, row }) => ({
    ...node,
    x: column * (CARD.width + GAP.column),
    y: row * (CARD.height + GAP.row),
    isActive: node.id === activeNodeId,
    isOnActivePath: activePath.has(node.id),
  }))
  return { nodes: placed, byId: new Map(placed.map((node) => [node.id, node])), activeNodeId }
}

function collectActivePath(activeNodeId: string | null, byId: ReadonlyMap<string, TreeNode>): Set<string> {
  const path = new Set<string>()
  let node = byId.get(activeNodeId ?? '')
  while (node && !path.has(node.id)) {
    path.add(node.id)
    node = byId.get(node.parentId)
  }
  return path
}

/** Not by recursion: a conversation may be thousands of messages deep. */
function place(nodes: TreeNode[]): { node: TreeNode; column: number; row: number }[] {
  const ids = new Set(nodes.map(({ id }) => id))
  const childrenOf = Map.groupBy(
    nodes.toSorted((a, b) => (a.createdAt + a.id < b.createdAt + b.id ? -1 : 1)),
    ({ parentId }) => (ids.has(parentId) ? parentId : ''),
  )
  const placed: ReturnType<typeof place> = []
  let lastColumn = -1
  const waiting: { node: TreeNode; column?: number; row: number }[] = []
  const enter = (parentId: string, row: number, column?: number) => {
    const [first, ...others] = childrenOf.get(parentId) ?? []
    for (const node of others.toReversed()) waiting.push({ node, row })
    if (first) waiting.push({ node: first, row, column })
  }
  enter('', 0)
  for (let next = waiting.pop(); next; next = waiting.pop()) {
    const column = next.column ?? ++lastColumn
    placed.push({ node: next.node, column, row: next.row })
    enter(next.node.id, next.row + 1, column)
  }
  return placed
}

/** The card that an arrow key leads to. */
export function findNeighbour({ nodes, byId }: FlowGraph, id: string, key: string): FlowNode | undefined {
  const node = byId.get(id)
  if (!node) return undefined
  const siblings = nodes.filter(({ parentId }) => parentId === node.parentId)
  const place = siblings.indexOf(node)
  const children = nodes.filter(({ parentId }) => parentId === id)
  switch (key) {
    case 'ArrowUp':
      return byId.get(node.parentId)
    case 'ArrowDown':
      return children.find(({ isOnActivePath }) => isOnActivePath) ?? children[0]
    case 'ArrowLeft':
      return siblings[place - 1]
    case 'ArrowRight':
      return siblings[place + 1]
    default:
      return undefined
  }
}
