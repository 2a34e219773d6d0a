/**
 * Few words make a drawing of billions of parts, where groups show groups that show others: it would take the memory of
 * the page, and again each time that it is opened.
 */

/** An ordinary drawing has hundreds. */
const MOST_PARTS = 50_000
/** The steps of a filter go over every point. */
const PARTS_OF_FILTER_STEP = 100
/** What lies deeper in each other is nobody's drawing, and would be too deep for counting. */
const MOST_LEVELS = 2000

/** Of a drawing that was read, but isn't shown yet. */
export function isHeavyDrawing(drawing: ParentNode): boolean {
  const parts = new Map(Array.from(drawing.querySelectorAll('[id]'), (part) => [part.id, part]))
  const count = countDrawn<ParentNode | Element>(drawing, (part) => ({
    cost: 'localName' in part ? costOfPart(part.localName) : 0,
    shown: [...part.children, ...referencesOf(part).flatMap((id) => parts.get(id) ?? [])],
  }))
  return count > MOST_PARTS
}

/** They lead somewhere, or change another part: they don't show it. */
const LINKING = /^(?:a|animate\w*|set|mpath|discard)$/i

function referencesOf(part: ParentNode | Element): string[] {
  if (!('attributes' in part)) return []
  const values = Array.from(part.attributes, ({ name, value }) =>
    /href$/i.test(name) && LINKING.test(part.localName) ? '' : value,
  )
  return Array.from(values.join(' ').matchAll(/#([^\s"'();,]+)/g), ([, id]) => id!)
}

/** How many parts are drawn, each as often as others show it. One that shows itself has no end. */
export function countDrawn<Node>(
  node: Node,
  look: (node: Node) => { cost: number; shown: Iterable<Node> },
  counts = new Map<Node, number>(),
  level = 0,
): number {
  const known = counts.get(node)
  if (known !== undefined) return known
  if (level > MOST_LEVELS) return Infinity
  counts.set(node, Infinity)
  const { cost, shown } = look(node)
  let count = cost
  for (const other of shown) count += countDrawn(other, look, counts, level + 1)
  counts.set(node, count)
  return count
}

export const costOfPart = (name: string): number =>
  /^(?:\w+:)?fe[A-Z]/.test(name) ? PARTS_OF_FILTER_STEP : 1
