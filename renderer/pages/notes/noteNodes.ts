import { mapChanged } from '@shared/utils/mapChanged'

/** A note or a folder of notes, as the notes page shows it. */
export interface NotesTreeNode {
  /** The absolute path. */
  id: string
  /** Without ".md". */
  name: string
  type: 'file' | 'folder'
  /** Below the notes folder, with a leading "/" and without ".md". */
  treePath: string
  externalPath: string
  /** ISO times; empty where they are not known. */
  createdAt: string
  updatedAt: string
  /** Only folders have them. */
  children?: NotesTreeNode[]
}

type Nodes = readonly NotesTreeNode[]

export const normalizePathValue = (path: string): string => path.replaceAll('\\', '/')

/** A node before what it holds. */
function search(nodes: Nodes, isWanted: (node: NotesTreeNode) => boolean): NotesTreeNode | undefined {
  for (const node of nodes) {
    const found = isWanted(node) ? node : search(node.children ?? [], isWanted)
    if (found) return found
  }
  return undefined
}

export const findNode = (nodes: Nodes, id: string): NotesTreeNode | undefined =>
  search(nodes, (node) => node.id === id)

/** Where a link of a note leads. A note that has moved to another folder since is found by its name. */
export function findLinkedNode(nodes: Nodes, path: string): NotesTreeNode | undefined {
  const name = path.replace(/^.*\//, '').replace(/\.md$/i, '')
  return (
    findNode(nodes, path) ??
    findNode(nodes, `${path}.md`) ??
    search(nodes, (node) => node.type === 'file' && node.name === name)
  )
}

export const flattenTreeToFiles = (nodes: Nodes): NotesTreeNode[] =>
  nodes.flatMap((node) => (node.type === 'file' ? node : flattenTreeToFiles(node.children ?? [])))

export const flattenTreeToFolders = (nodes: Nodes): NotesTreeNode[] =>
  nodes.flatMap((node) => (node.type === 'file' ? [] : [node, ...flattenTreeToFolders(node.children ?? [])]))

export function updateTreeNode(
  nodes: NotesTreeNode[],
  id: string,
  update: (node: NotesTreeNode) => NotesTreeNode,
): NotesTreeNode[] {
  return mapChanged(nodes, (node) => {
    if (node.id === id) {
      const next = update(node)
      return next.type === 'folder' && !next.children ? { ...next, children: [] } : next
    }
    const children = node.children && updateTreeNode(node.children, id, update)
    return children === node.children ? node : { ...node, children }
  })
}

/** A note or folder that the disk is still making, or that has not got its name yet. */
export interface NewNode {
  /** Stands for its path in the tree, until it has its name. */
  id: string
  type: NotesTreeNode['type']
  name: string
  /** Without one it is the notes folder itself. */
  folder: string | undefined
  /** Where it is, as soon as it is there. */
  path?: string
}

export const toNode = ({ type, name }: NewNode, path: string): NotesTreeNode => ({
  id: path,
  name,
  type,
  treePath: '',
  externalPath: path,
  createdAt: '',
  updatedAt: '',
})

/** Puts the new one first among its kind, in place of what the disk has of it by now. */
export function showNewNode(
  nodes: NotesTreeNode[],
  rootPath: string | undefined,
  newNode: NewNode,
): NotesTreeNode[] {
  const { id, type, folder, path } = newNode
  const show = (siblings: NotesTreeNode[]) => {
    const others = siblings.filter((other) => other.id !== path)
    const folders = others.filter((other) => other.type === 'folder').length
    return others.toSpliced(type === 'folder' ? 0 : folders, 0, toNode(newNode, id))
  }
  if (!folder || folder === rootPath) return show(nodes)
  return updateTreeNode(nodes, folder, (parent) => ({ ...parent, children: show(parent.children ?? []) }))
}

export type DropPosition = 'before' | 'after'

/** Moves a node beside another one of the same folder, wherever that is. */
export function reorderTreeNodes(
  nodes: NotesTreeNode[],
  sourceId: string,
  targetId: string,
  position: DropPosition,
): NotesTreeNode[] {
  const [reordered, hasMoved] = reorderSiblings(nodes, sourceId, targetId, position)
  if (hasMoved) return reordered
  return mapChanged(nodes, (node) => {
    const children = node.children && reorderTreeNodes(node.children, sourceId, targetId, position)
    return children === node.children ? node : { ...node, children }
  })
}

export function reorderSiblings(
  nodes: NotesTreeNode[],
  sourceId: string,
  targetId: string,
  position: DropPosition,
): [nodes: NotesTreeNode[], hasMoved: boolean] {
  const source = nodes.find(({ id }) => id === sourceId)
  const rest = nodes.filter((node) => node !== source)
  const target = rest.findIndex(({ id }) => id === targetId)
  if (!source || target === -1) return [nodes, false]
  return [rest.toSpliced(target + (position === 'after' ? 1 : 0), 0, source), true]
}
