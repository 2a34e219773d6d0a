import { decodeIfPossible } from './decodeIfPossible.ts'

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

/** Reads the source of an SVG picture. */
type ParseSvg = (svg: string) => ParentNode

/** Of a drawing that was read, but isn't shown yet. */
export const isHeavyDrawing = (drawing: ParentNode, parse: ParseSvg): boolean =>
  countParts(drawing, parse) > MOST_PARTS

function countParts(drawing: ParentNode, parse: ParseSvg): number {
  const named = Array.from(drawing.querySelectorAll('[id]'), (part) => [part.id, part] as const)
  const parts = new Map(named.reverse()) // Of two with one name the first is meant.
  const findParts = (text: string) =>
    Array.from(text.matchAll(/#([^\s"'();,]+)/g), ([, id]) => parts.get(decodeIfPossible(id!)) ?? []).flat()
  const rules = readRules(drawing)
  return countDrawn<ParentNode | Element | Rule>(drawing, (part) => {
    if ('css' in part) return { cost: 0, shown: findParts(part.css) }
    if (!('attributes' in part)) return { cost: 0, shown: part.children }
    const values = Array.from(part.attributes, ({ name, value }) =>
      /href$/i.test(name) && LINKING.test(part.localName) ? '' : value,
    )
    const pictures = values.flatMap((value) => readSvgAddress(value) ?? [])
    const words = [part.localName, part.id, ...(part.getAttribute('class') ?? '').split(/\s+/)]
    return {
      cost: pictures.reduce((sum, svg) => sum + countParts(parse(svg), parse), costOfPart(part.localName)),
      shown: [
        ...part.children,
        ...findParts(values.join(' ')),
        ...words.flatMap((word) => rules.get(word) ?? []),
      ],
    }
  })
}

/** They lead somewhere, or change another part: they don't show it. */
const LINKING = /^(?:a|animate\w*|set|mpath|discard)$/i

interface Rule {
  css: string
}

/** What styles say of parts, by the words of their selectors: elements, ids and classes. */
function readRules(drawing: ParentNode): Map<string, Rule> {
  const rules = new Map<string, Rule>()
  // Their own text alone: in each other they would hold it over and over.
  const styles = Array.from(drawing.querySelectorAll('style'), ({ childNodes }) =>
    Array.from(childNodes, ({ nodeValue }) => nodeValue).join(''),
  )
  for (const rule of styles.join('}').split('}')) {
    // Before it may stand the beginning of a rule around this one.
    const [css = '', selector = ''] = rule.split('{').reverse()
    if (!css.includes('#')) continue
    for (const [word] of selector.matchAll(/[\w-]+/g))
      rules.set(word, { css: `${rules.get(word)?.css ?? ''} ${css}` })
  }
  return rules
}

/** The source of an SVG picture that its address holds itself. */
export function readSvgAddress(address: string): string | undefined {
  const [, base64, payload] = /^\s*data:image\/svg[^,]*?(;\s*base64\s*)?,([^]*)$/i.exec(address) ?? []
  if (!payload) return undefined
  const content = decodeIfPossible(payload)
  try {
    return base64 ? atob(content) : content
  } catch {
    return undefined // The browser can't read it either.
  }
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
