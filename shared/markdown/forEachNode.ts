import type { Nodes } from 'mdast'

/**
 * Sees a node of Markdown and all that is in it, from the outside in. Plain on purpose: it goes through the end of an
 * answer with every step in which it appears, and the usual helper takes longer than everything that is done with the nodes.
 */
export function forEachNode(node: Nodes, see: (node: Nodes) => void): void {
  see(node)
  if ('children' in node) for (const child of node.children) forEachNode(child, see)
}
