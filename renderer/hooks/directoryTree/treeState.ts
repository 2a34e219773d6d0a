import { TreeDir, type TreeDirRoot, TreeFile, type TreeMutationEvent, type TreeNode } from '@shared/data/file'

/** A directory tree that follows the disk, and its nodes keyed by path. */
export interface TreeState {
  readonly root: TreeDirRoot
  readonly nodes: Map<string, TreeNode>
}

export function indexTree(root: TreeDirRoot): TreeState {
  const nodes = new Map<string, TreeNode>()
  root.walk((node) => void nodes.set(node.path, node))
  return { root, nodes }
}

/** Applies a change on the disk to the tree. Returns whether the tree has changed. */
export function applyMutation({ nodes }: TreeState, event: TreeMutationEvent): boolean {
  if (event.type === 'added') {
    const { path, kind, stats } = event
    const parent = nodes.get(event.parentPath)
    if (nodes.has(path) || !parent?.isTreeDir()) return false
    const node = kind === 'directory' ? new TreeDir({ path, stats }) : new TreeFile({ path, stats })
    nodes.set(path, parent.attachChild(node))
    return true
  }
  if (event.type === 'stopped') return false
  const node = nodes.get(event.type === 'renamed' ? event.oldPath : event.path)
  if (!node) return false
  if (event.type === 'updated') {
    node.stats = event.stats
    return true
  }
  const all = withDescendants(node)
  for (const { path } of all) nodes.delete(path)
  if (event.type === 'removed') {
    node.remove()
  } else {
    node.path = event.newPath
    for (const moved of all) nodes.set(moved.path, moved)
  }
  return true
}

function withDescendants(node: TreeNode): TreeNode[] {
  if (node.isTreeFile()) return [node]
  const all: TreeNode[] = []
  ;(node as TreeDir).walk((each) => void all.push(each))
  return all
}
