interface TreeAdapter<Node> {
  getId: (node: Node) => string
  getChildren: (node: Node) => readonly Node[] | undefined
}

export interface FlatTreeRow<Node> {
  id: string
  node: Node
  /** 0 at the top. */
  depth: number
}

/** The rows of a tree as it is unfolded. A node that comes twice, as in a circle, is shown once. */
export function flattenTree<Node>(
  nodes: readonly Node[],
  { getId, getChildren }: TreeAdapter<Node>,
  expandedIds: ReadonlySet<string>,
): FlatTreeRow<Node>[] {
  const rows: FlatTreeRow<Node>[] = []
  const seen = new Set<string>()
  // A stack of its own: folders may lie deeper than functions can call each other.
  const waiting = nodes.map((node) => ({ node, depth: 0 })).toReversed()
  for (let next = waiting.pop(); next; next = waiting.pop()) {
    const { node, depth } = next
    const id = getId(node)
    if (seen.has(id)) continue
    seen.add(id)
    rows.push({ id, node, depth })
    if (!expandedIds.has(id)) continue
    for (const child of (getChildren(node) ?? []).toReversed())
      waiting.push({ node: child, depth: depth + 1 })
  }
  return rows
}
