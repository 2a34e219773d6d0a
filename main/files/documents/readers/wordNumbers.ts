import type JSZip from 'jszip'
import { DOMParser } from 'linkedom'

/**
 * Contracts and laws are quoted by the numbers of their parts, which Word counts itself. Its reader begins each list with 1 again
 * and leaves those of headings out. So each is put before its words, between two signs that `writeNumbers` looks for.
 */
export async function countNumbers(xml: string, archive: JSZip): Promise<string> {
  const numbering = await archive.file('word/numbering.xml')?.async('string')
  if (!numbering) return xml
  const lists = readLists(numbering)
  const styles = readStyles((await archive.file('word/styles.xml')?.async('string')) ?? '', lists)
  archive.file('word/numbering.xml', numbering.replace(/<\/w:numbering>/, `${OWN_LISTS}$&`))

  const counts = new Map<string, number[]>()
  const begun = new Set<string>()
  /** The levels of the items around the next one. A paragraph between them ends the list. */
  let around: number[] = []
  // What a paragraph was before somebody changed it looks the same.
  const text = xml.replace(/<w:pPrChange\b[^]*?<\/w:pPrChange>/g, '')
  return text.replace(PARAGRAPH, (whole, begin: string, properties = '', at: number) => {
    const style = styles.get(/<w:pStyle w:val="([^"]*)"/.exec(properties)?.[1] ?? '')
    const own = /<w:numPr>[^]*?<\/w:numPr>/.exec(properties)?.[0] ?? ''
    const id = /<w:numId w:val="(\d+)"/.exec(own)?.[1] ?? style?.list
    const list = lists.get(id ?? '')
    const level = Number(/<w:ilvl w:val="(\d+)"/.exec(own)?.[1] ?? style?.level ?? 0)
    const levels = list?.levels
    const { format, text: pattern = '' } = levels?.[level] ?? {}
    if (!list || !levels || !format) {
      const end = text.indexOf('</w:p>', at)
      // Empty lines are none to the reader.
      if (text.slice(at, end).includes('<w:t')) around = []
      return whole
    }
    if (format === 'bullet' && !style?.isHeading) {
      around = [...around.filter((above) => above < level), level]
      return write(begin, properties, own, item(BULLETS, around.length - 1))
    }
    // Lists of one kind go on counting, unless one says that it begins anew.
    const count = counts.get(list.kind) ?? []
    counts.set(list.kind, count)
    const start = begun.has(`${id}:${level}`) ? undefined : list.starts[level]
    begun.add(`${id}:${level}`)
    count[level] = start ?? (count[level] === undefined ? levels[level]!.start : count[level] + 1)
    count.length = level + 1
    const isDecimal = levels[level]!.isDecimal
    const label = pattern.replace(/%(\d)/g, (_, place: string) => {
      const { start: first = 1, format: kind = 'decimal' } = levels[Number(place) - 1] ?? {}
      return toLetters((count[Number(place) - 1] ??= first), isDecimal ? 'decimal' : kind)
    })
    const words = label.trim() && `<w:r><w:t>${markNumber(label.trim())}</w:t></w:r>`
    if (style?.isHeading || !words) {
      around = []
      return write(begin, properties, own, '') + words
    }
    around = [...around.filter((above) => above < level), level]
    return write(begin, properties, own, item(NUMBERS, around.length - 1)) + words
  })
}

/** The sign of an item, on the way through HTML. */
export const markNumber = (label: string): string => BEGIN + label + END

/** In Markdown the number of a list may be any, but always has a dot. Others are words of an item. */
export const writeNumbers = (markdown: string): string =>
  markdown
    .replace(
      new RegExp(String.raw`\d+\.( +)${BEGIN}([^${END}]*)${END}`, 'g'),
      (_, gap: string, label: string) => (/^\d+\.$/.test(label) ? label + gap : `-   ${label} `),
    )
    .replace(new RegExp(`${BEGIN}([^${END}]*)${END}`, 'g'), '$1 ')

/** Signs that no font has. */
const [BEGIN, END] = ['\uF8F4', '\uF8F5']
const PARAGRAPH = /(<w:p(?:\s[^>]*[^/>])?>)(?:\s*<w:pPr>([^]*?)<\/w:pPr>)?/g

/** Of any document, whatever it has itself. */
const [NUMBERS, BULLETS] = [990_001, 990_002]
const OWN_LISTS = [NUMBERS, BULLETS]
  .map((id) => {
    const level = (at: number) =>
      `<w:lvl w:ilvl="${at}"><w:numFmt w:val="${id === NUMBERS ? 'decimal' : 'bullet'}"/></w:lvl>`
    const levels = Array.from({ length: 9 }, (_, at) => level(at)).join('')
    return `<w:abstractNum w:abstractNumId="${id}">${levels}</w:abstractNum><w:num w:numId="${id}"><w:abstractNumId w:val="${id}"/></w:num>`
  })
  .join('')

const item = (list: number, level: number) =>
  `<w:numPr><w:ilvl w:val="${level}"/><w:numId w:val="${list}"/></w:numPr>`

const write = (begin: string, properties: string, own: string, place: string) =>
  `${begin}<w:pPr>${properties.replace(own, '')}${place}</w:pPr>`

// ---- what the document says of its lists --------------------------------------------------------------------------

interface Level {
  format: string
  /** "§ %1" */
  text: string
  start: number
  /** Also where those above it are letters. */
  isDecimal: boolean
  /** Paragraphs of this style are items of it. */
  style?: string
}

interface NumberedList {
  kind: string
  levels: readonly (Level | undefined)[]
  /** Where it begins anew, by its levels. */
  starts: readonly (number | undefined)[]
}

const parse = (xml: string) => new DOMParser().parseFromString(xml, 'text/xml')
const all = (parent: { querySelectorAll: ParentNode['querySelectorAll'] }, name: string) =>
  Array.from(parent.querySelectorAll(`w\\:${name}`))
const valueOf = (parent: Element, name: string) =>
  parent.querySelector(`w\\:${name}`)?.getAttribute('w:val') ?? undefined

function readLists(xml: string): Map<string, NumberedList> {
  const document = parse(xml) as unknown as Document
  const kinds = new Map(
    all(document, 'abstractNum').map((kind) => {
      const levels: Level[] = []
      for (const level of all(kind, 'lvl')) levels[Number(level.getAttribute('w:ilvl'))] = readLevel(level)
      return [kind.getAttribute('w:abstractNumId') ?? '', levels]
    }),
  )
  return new Map(
    all(document, 'num').map((num) => {
      const kind = valueOf(num, 'abstractNumId') ?? ''
      const levels = [...(kinds.get(kind) ?? [])]
      const starts: number[] = []
      for (const change of all(num, 'lvlOverride')) {
        const at = Number(change.getAttribute('w:ilvl'))
        const [level] = all(change, 'lvl')
        if (level) levels[at] = readLevel(level)
        const start = valueOf(change, 'startOverride')
        if (start) starts[at] = Number(start)
      }
      return [num.getAttribute('w:numId') ?? '', { kind, levels, starts }]
    }),
  )
}

const readLevel = (level: Element): Level => ({
  format: valueOf(level, 'numFmt') ?? 'decimal',
  text: valueOf(level, 'lvlText') ?? '',
  start: Number(valueOf(level, 'start') ?? 1),
  isDecimal: level.querySelector(String.raw`w\:isLgl`) !== null,
  style: valueOf(level, 'pStyle'),
})

interface Style {
  list?: string
  level?: number
  isHeading: boolean
}

function readStyles(xml: string, lists: ReadonlyMap<string, NumberedList>): Map<string, Style> {
  const elements = new Map(
    all(parse(xml) as unknown as Document, 'style').map((style) => [
      style.getAttribute('w:styleId') ?? '',
      style,
    ]),
  )
  const read = (id: string, depth = 0): Style => {
    const style = elements.get(id)
    if (!style || depth > 20) return { isHeading: false }
    const based = read(valueOf(style, 'basedOn') ?? '', depth + 1)
    const list = valueOf(style, 'numId') ?? based.list
    const level = lists.get(list ?? '')?.levels.findIndex((one) => one?.style === id) ?? -1
    return {
      list,
      level: level >= 0 ? level : Number(valueOf(style, 'ilvl') ?? based.level ?? 0),
      isHeading: /^(?:heading \d|title)$/i.test(valueOf(style, 'name') ?? ''),
    }
  }
  return new Map([...elements.keys()].map((id) => [id, read(id)]))
}

// ---- numbers as letters -------------------------------------------------------------------------------------------

const ROMAN = [
  [1000, 'm'],
  [900, 'cm'],
  [500, 'd'],
  [400, 'cd'],
  [100, 'c'],
  [90, 'xc'],
  [50, 'l'],
  [40, 'xl'],
  [10, 'x'],
  [9, 'ix'],
  [5, 'v'],
  [4, 'iv'],
  [1, 'i'],
] as const

export function toLetters(number: number, format: string): string {
  if (format.endsWith('Letter')) {
    const letter = String.fromCodePoint(97 + ((number - 1) % 26)).repeat(Math.ceil(number / 26))
    return format.startsWith('upper') ? letter.toUpperCase() : letter
  }
  if (format.endsWith('Roman') && number < 4000) {
    let [rest, letters] = [number, '']
    for (const [value, sign] of ROMAN) for (; rest >= value; rest -= value) letters += sign
    return format.startsWith('upper') ? letters.toUpperCase() : letters
  }
  if (/^(?:chinese|japanese|taiwanese|ideographTrad|ideographDigital)/.test(format) && number < 100) {
    const digits = '零一二三四五六七八九'
    const [tens, ones] = [Math.floor(number / 10), number % 10]
    const before = tens === 0 ? '' : `${tens > 1 ? digits[tens] : ''}十`
    return before + (ones || !tens ? digits[ones] : '')
  }
  if (format.startsWith('decimalEnclosedCircle') && number <= 20) return String.fromCodePoint(0x245f + number)
  return format === 'decimalZero' ? String(number).padStart(2, '0') : String(number)
}
