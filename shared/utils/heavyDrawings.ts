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

interface Part {
  name: string
  /** By which a style can mean it. */
  words: string[]
  /** Names of other parts that it shows. */
  shown: string[]
  cost: number
  parts: Part[]
}

/** Of the source of an SVG picture. */
export function isHeavyDrawing(svg: string): boolean {
  return countParts(svg) > MOST_PARTS
}

/** Of a picture that its address holds itself. */
export const isHeavyDrawingAddress = (address: string): boolean =>
  /^\s*data:image\/svg/i.test(address) && isHeavyDrawing(readDataAddress(address))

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

function countParts(svg: string): number {
  // Without references nothing is there twice.
  if (!/[#&]|data:/.test(svg)) return 0
  const { root, byId, rules } = read(svg)
  return countDrawn(root, ({ cost, words, shown, parts }) => ({
    cost,
    shown: [
      ...parts,
      ...shown.flatMap((name) => byId.get(name) ?? []),
      ...words.flatMap((word) => rules.get(word) ?? []),
    ],
  }))
}

// ---- reading ----------------------------------------------------------------------------------------------

const TAG = /<(\/?)([^\s/>"'<]+)((?:"[^"]*"|'[^']*'|[^"'>])*)>/y
const ATTRIBUTE = /(?<![^\s"'=/])([^\s"'=/]+)\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s"']+))/g
const REFERENCE = /#([^\s"'();,]+)/g
/** They lead somewhere, or change another part: they don't show it. */
const LINKING = /^(?:\w+:)?(?:a|animate\w*|set|mpath|discard)$/i
const SKIPPED = [
  ['<!--', '-->'],
  ['<![CDATA[', ']]>'],
  ['<?', '?>'],
] as const

/** Reads a source up to where it is no longer well-formed: browsers show no other. */
function read(svg: string) {
  const text = expandEntities(svg)
  const byId = new Map<string, Part>()
  /** What styles show, by the words of their selectors. */
  const rules = new Map<string, Part>()
  const root = newPart('')
  const open = [root]
  for (let at = text.indexOf('<'); at >= 0;) {
    const skipped = SKIPPED.find(([start]) => text.startsWith(start, at))
    if (skipped) {
      at = text.indexOf('<', indexOrEnd(text, skipped[1], at))
      continue
    }
    TAG.lastIndex = at
    const [tag, closing, name = '', attributes = ''] = TAG.exec(text) ?? []
    if (!tag) break
    at += tag.length
    if (closing) {
      // Some elements of HTML are never closed.
      const start = open.findLastIndex((part) => part.name === name)
      if (start > 0) open.length = start
    } else if (!name.startsWith('!')) {
      const part = toPart(name, attributes, byId)
      open.at(-1)!.parts.push(part)
      if (!attributes.endsWith('/')) open.push(part)
      if (/^(?:\w+:)?style$/i.test(name)) {
        const start = at
        at = indexOrEnd(text, '</', at)
        readStyles(text.slice(start, at), rules)
      }
    }
    if (open.length > MOST_LEVELS) root.cost = Infinity
    at = root.cost === Infinity ? -1 : text.indexOf('<', at)
  }
  return { root, byId, rules }
}

function indexOrEnd(text: string, mark: string, from: number): number {
  const at = text.indexOf(mark, from)
  return at < 0 ? text.length : at
}

const newPart = (name: string): Part => ({
  name,
  words: [name, '*'],
  shown: [],
  cost: costOfPart(name),
  parts: [],
})

function toPart(name: string, attributes: string, byId: Map<string, Part>): Part {
  const part = newPart(name)
  for (const [, key = '', ...values] of attributes.matchAll(ATTRIBUTE)) {
    const value = decode(values.find((it) => it !== undefined) ?? '')
    if (key === 'id') {
      part.words.push(`#${value}`)
      if (!byId.has(value)) byId.set(value, part)
    } else if (key === 'class') part.words.push(...value.split(/\s+/).map((word) => `.${word}`))
    else if (/^\s*data:image\/svg/i.test(value)) part.cost += countParts(readDataAddress(value))
    else if (!(/href$/i.test(key) && LINKING.test(name))) part.shown.push(...referencesIn(value))
  }
  return part
}

const referencesIn = (text: string) => Array.from(text.matchAll(REFERENCE), ([, name]) => name!)

/** A rule counts for all that its selector could mean. */
function readStyles(css: string, rules: Map<string, Part>): void {
  for (const rule of css.split('}')) {
    // Before it may stand the beginning of a rule around this one.
    const [body = '', selector = ''] = rule.split('{').toReversed()
    const shown = referencesIn(decode(body))
    if (shown.length === 0) continue
    const words = /[*[:&\\]/.test(selector) ? ['*'] : (selector.match(/[.#]?[\w-]+/g) ?? [])
    for (const word of words) {
      const rule = rules.get(word) ?? { ...newPart(''), words: [], cost: 0 }
      rule.shown.push(...shown)
      rules.set(word, rule)
    }
  }
}

const SIGNS: Record<string, string> = { amp: '&', quot: '"', apos: "'", lt: '<', gt: '>' }

/** Numbers in place of letters, as XML and styles have them. */
const decode = (text: string): string =>
  /[&\\]/.test(text)
    ? text
        .replaceAll(/&#(?:x([\da-f]{1,6})|(\d{1,7}));/gi, (_, hex: string, digits: string) =>
          letter(hex, digits),
        )
        .replaceAll(/&(amp|quot|apos|lt|gt);/g, (_, name: string) => SIGNS[name]!)
        .replaceAll(/\\([\da-f]{1,6})\s?/gi, (_, hex: string) => letter(hex))
    : text

function letter(hex: string | undefined, digits = ''): string {
  const code = hex ? parseInt(hex, 16) : Number(digits)
  return code > 0x10ffff ? '' : String.fromCodePoint(code)
}

/** Drawing programs give addresses short names at the beginning of a file. More than addresses belongs to nobody's drawing. */
function expandEntities(svg: string): string {
  const entities = new Map<string, string>()
  for (const [, name, , value] of svg.matchAll(/<!ENTITY\s+([\w:.-]+)\s+(["'])(.{0,200}?)\2/gs))
    if (/^[^<&]*$/.test(value!)) entities.set(name!, value!)
  return entities.size === 0
    ? svg
    : svg.replaceAll(/&([\w:.-]+);/g, (whole, name: string) => entities.get(name) ?? whole)
}

function readDataAddress(address: string): string {
  const comma = address.indexOf(',')
  const content = decodeIfPossible(address.slice(comma + 1))
  if (!/;\s*base64\s*$/i.test(address.slice(0, comma))) return content
  try {
    return new TextDecoder().decode(Uint8Array.from(atob(content), (byte) => byte.charCodeAt(0)))
  } catch {
    return '' // The browser can't read it either.
  }
}
