import type { Nodes } from 'mdast'

/**
 * Visits a Markdown node and all its descendants, parents first. Deliberately simple: it runs for every step of a
 * streamed answer, and the usual library takes longer than all the work on the nodes.
 */
export function forEachNode(node: Nodes, see: (node: Nodes) => void): void {
  see(node)
  if ('children' in node) for (const child of node.children) forEachNode(child, see)
}
