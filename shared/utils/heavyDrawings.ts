import { decodeIfPossible } from './decodeIfPossible.ts'

/**
 * Detects SVG drawings that are too complex to show. A few words can describe billions of shapes, where groups
 * reference groups that reference others: the page would run out of memory each time it is opened.
 */

/** Most shapes in a drawing; ordinary ones have hundreds. */
const MOST_PARTS = 50_000
/** Cost of a filter step in shapes, because it processes every pixel. */
const PARTS_OF_FILTER_STEP = 100
/** Deepest nesting of elements. No real drawing reaches it, and counting would overflow the stack. */
const MOST_LEVELS = 2000

/** Parses the source of an SVG image. */
type ParseSvg = (svg: string) => ParentNode

/** Whether a drawing, parsed but not yet shown, is too complex. */
export const isHeavyDrawing = (drawing: ParentNode, parse: ParseSvg): boolean =>
  countParts(drawing, parse) > MOST_PARTS

function countParts(drawing: ParentNode, parse: ParseSvg): number {
  const named = Array.from(drawing.querySelectorAll('[id]'), (part) => [part.id, part] as const)
  const parts = new Map(named.reverse()) // Of two elements with the same id, the first is referenced.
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

/** Elements whose references lead elsewhere or change another element, instead of showing it. */
const LINKING = /^(?:a|animate\w*|set|mpath|discard)$/i

interface Rule {
  css: string
}

/** CSS rules with references, by the words of their selectors: element names, ids and classes. */
function readRules(drawing: ParentNode): Map<string, Rule> {
  const rules = new Map<string, Rule>()
  // Only their own text: nested style elements would repeat it over and over.
  const styles = Array.from(drawing.querySelectorAll('style'), ({ childNodes }) =>
    Array.from(childNodes, ({ nodeValue }) => nodeValue).join(''),
  )
  for (const rule of styles.join('}').split('}')) {
    // It may be preceded by the beginning of an enclosing rule.
    const [css = '', selector = ''] = rule.split('{').reverse()
    if (!css.includes('#')) continue
    for (const [word] of selector.matchAll(/[\w-]+/g))
      rules.set(word, { css: `${rules.get(word)?.css ?? ''} ${css}` })
  }
  return rules
}

/** Source of an SVG image in a data URL; undefined for other addresses. */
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

/** Counts the shapes that are drawn, each as often as it is referenced; infinite for circular references. */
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
