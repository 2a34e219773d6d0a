import { Fragment, type Node, type Schema, Slice } from '@tiptap/pm/model'
import { Selection } from '@tiptap/pm/state'

import { findSameEnds } from '@shared/utils/findSameEnds'

import { carryOver, markAlike } from './carryOver'
import { findLineEnd, restoreLineEnds, skipLetters } from './lineEnds'
import { type Block, getDialect, unmark } from './dialect'
import { settle } from './settle'

/** A block as it stands in the file, and what the editor shows for it: mostly one node. An empty line has no source. */
interface Passage {
  source: string
  nodes: readonly Node[]
  /** Where it stands in the text. */
  start: number
  /** The number of its first node. */
  first: number
}

/** Some of the nodes that were read, all of their passages. */
interface Range {
  from: number
  to: number
}

/** A letter that nobody writes, to find it again. */
const PLACE = '\uE0A7'
const FRONT_MATTER = /^---\n(?!---)([^]*?)\n---(?=\n|$)/
/** Blocks that the editor has no nodes for. */
const FOREIGN = new Set(['html', 'def'])

/**
 * The text of a note, block by block. What has not been touched is written back as it was read, with all that stands
 * between.
 */
export class NoteText {
  readonly doc: Node
  readonly #dialect = getDialect()
  readonly #text: string
  readonly #lineEnd: string
  readonly #passages: Passage[] = []
  readonly #nodes: { node: Node; passage: number }[] = []
  /** What stands before each passage, and after the last. */
  readonly #gaps: string[] = []
  readonly #definitions: string
  readonly #places: ReadonlyMap<Node, number>

  constructor(
    text: string,
    readonly schema: Schema,
  ) {
    this.#text = text
    this.#lineEnd = findLineEnd(text) ?? '\n'
    const blocks = this.#split(text.replaceAll('\r\n', '\n'))
    this.#definitions = blocks
      .filter(({ kind }) => kind === 'def')
      .map((block) => block.text)
      .join('\n')

    let at = 0
    // Line ends may differ within a file.
    const take = (part: string) => {
      const start = at
      at = skipLetters(text, at, part.length)
      return text.slice(start, at)
    }
    let gap = ''
    for (const { kind, text: block } of blocks) {
      const end = block.trimEnd().length
      const start = kind === 'space' ? end : /^\n*/.exec(block)![0].length
      gap += take(block.slice(0, start))
      if (end > start) {
        const body = block.slice(start, end)
        gap = this.#readEmptyLines(gap, at)
        this.#gaps.push(gap)
        const passage = this.#passages.length
        const nodes = this.#read(kind, body)
        this.#passages.push({ start: at, source: take(body), first: this.#nodes.length, nodes })
        this.#nodes.push(...nodes.map((node) => ({ node, passage })))
        gap = ''
      }
      gap += take(block.slice(Math.max(end, start)))
    }
    this.#gaps.push(gap)

    this.#places = new Map(this.#nodes.map(({ node }, index) => [node, index]))
    const nodes = this.#nodes.map(({ node }) => node)
    // There must be a place to go on writing, also behind a table.
    if (nodes.at(-1)?.type.name !== 'paragraph') nodes.push(schema.nodes.paragraph!.create())
    this.doc = schema.topNodeType.create(null, nodes)
  }

  /** One line between two blocks only parts them. Answers what stands behind the last of the others. */
  #readEmptyLines(gap: string, end: number): string {
    const [parting, ...lines] = gap.match(/^[^\n]*\n[^\n]*\n|[^\n]*\n|[^\n]+$/g) ?? []
    if (this.#passages.length === 0 || !lines.at(-1)?.endsWith('\n')) return gap
    let start = end - gap.length
    let before = parting!
    for (const line of lines) {
      start += before.length
      this.#gaps.push(before)
      const node = this.schema.nodes.paragraph!.create()
      this.#nodes.push({ node, passage: this.#passages.length })
      this.#passages.push({ start, source: '', first: this.#nodes.length - 1, nodes: [node] })
      before = line
    }
    return before
  }

  #split(text: string) {
    const lead = /^\uFEFF?(?:[ \t]*\n)*/.exec(text)![0]
    const matter = FRONT_MATTER.exec(text.slice(lead.length))?.[0] ?? ''
    const blocks = [
      { kind: 'space', text: lead },
      { kind: 'matter', text: matter },
      ...this.#splitBody(text.slice(lead.length + matter.length)),
    ]
    // Something was read in a way that gives no places: better one piece of source than a damaged note.
    const isWhole = blocks.reduce((length, block) => length + block.text.length, 0) === text.length
    return isWhole ? blocks : [{ kind: 'html', text }]
  }

  #splitBody(body: string): Block[] {
    try {
      return joinForeign(this.#dialect.split(body))
    } catch (error) {
      // Quotes that lie thousands deep in each other, for example.
      if (!(error instanceof RangeError)) throw error
      return [{ kind: 'html', text: body }]
    }
  }

  #read(kind: string, text: string): readonly Node[] {
    const { schema } = this
    const { read, write } = this.#dialect
    if (kind === 'matter') {
      return [schema.nodes.yamlFrontMatter!.create({ content: FRONT_MATTER.exec(text)?.[1] ?? '' })]
    }
    if (!FOREIGN.has(kind)) {
      try {
        const nodes = read(this.schema, text, this.#definitions)
        const written = write(nodes)
        const isHeld = kind === 'code' || this.#isShownAs(text, nodes, written)
        // Cells that a row has too many are shown by nobody.
        const isWhole = kind !== 'table' || countLetters(written) >= countLetters(text)
        if (nodes.length > 0 && isHeld && isWhole) return nodes
      } catch {
        // The schema has no place for it.
      }
    }
    return [schema.nodes.sourceBlock!.create(null, schema.text(text))]
  }

  /** The note as it stands in the editor now. */
  write(doc: Node): string {
    const text = this.#write(doc)
    // With another line further down, all between them would be properties.
    const first = doc.children.find((node) => !isBlank(node))
    const isLine = text !== this.#text && first?.type.name === 'horizontalRule'
    return isLine ? text.replace(/^(\s*)---(?=\r?\n)/, '$1***') : text
  }

  /** The line on which a place of the editor is written, counted from 1. */
  lineAt(doc: Node, place: number): number {
    const { $head } = Selection.near(doc.resolve(place))
    if (!$head.parent.inlineContent) return 1
    const mark = new Slice(Fragment.from(this.schema.text(PLACE)), 0, 0)
    return this.write(doc.replace($head.pos, $head.pos, mark))
      .split(PLACE, 1)[0]!
      .split('\n').length
  }

  /** Where a line of the text that was read ends in `doc`. */
  placeOf(line: number): number {
    const end = this.#text.split('\n', line).join('\n').length
    const passage = this.#passages.findLast(({ start }) => start < end)
    if (!passage) return 0
    const sizeOf = (nodes: readonly { node: Node }[]) => Fragment.from(nodes.map(({ node }) => node)).size
    const read = new NoteText(passage.source.slice(0, end - passage.start), this.schema)
    const last = Selection.findFrom(read.doc.resolve(sizeOf(read.#nodes)), -1, true)
    return sizeOf(this.#nodes.slice(0, passage.first)) + (last?.head ?? 0)
  }

  #write(doc: Node): string {
    if (doc.eq(this.doc)) return this.#text
    // Empty lines at the ends are there to write in.
    const isText = (node: Node) => !isBlank(node) || !!this.#passageOf(node)?.source
    const nodes = doc.children.slice(doc.children.findIndex(isText), doc.children.findLastIndex(isText) + 1)
    if (nodes.length === 0) return ''
    const [first, end] = this.#findTouched(nodes)
    const range = { from: this.#firstNodeOf(first), to: this.#firstNodeOf(end) }
    const touched = nodes.slice(range.from, nodes.length - this.#nodes.length + range.to)
    const blankLine = this.#lineEnd.repeat(2)
    let text = this.#text.slice(0, this.#passages[first]?.start)
    let last: Piece | undefined
    // Empty lines may part them.
    let lastText = this.#passages.findLast(({ source }, index) => source && index < first)?.source ?? ''
    for (const piece of this.#collectPieces(touched, range)) {
      if (last) {
        const isNext = last.passage !== undefined && piece.passage === last.passage + 1
        const wasEmpty = last.passage !== undefined && !this.#passages[last.passage]!.source
        const isAsRead = isNext && wasEmpty === !last.text
        const gap = isAsRead ? this.#gaps[piece.passage!]! : last.text ? blankLine : this.#lineEnd
        text += !last.text || this.#keepsApart(last, gap, piece) ? gap : blankLine
      }
      const own = piece.isTouched || last?.isTouched ? partLists(lastText, piece.text) : piece.text
      text += own
      lastText = own || lastText
      last = piece
    }
    if (!last) return ''
    const { start, source } = this.#passages[end - 1] ?? {}
    return text + (source === undefined ? this.#lineEnd : this.#text.slice(start! + source.length))
  }

  /** Most of a long note is as it was read. What may not be lies between two passages, with one on each side that is. */
  #findTouched(nodes: readonly Node[]): [first: number, end: number] {
    const old = this.#nodes
    const most = Math.min(old.length, nodes.length)
    let head = 0
    while (head < most && nodes[head] === old[head]!.node) head++
    let tail = 0
    while (tail < most - head && nodes.at(-1 - tail) === old.at(-1 - tail)!.node) tail++
    const { length } = this.#passages
    const first = (old[head]?.passage ?? length) - 1
    const end = (old[old.length - tail - 1]?.passage ?? -1) + 2
    return [Math.max(0, first), Math.min(length, end)]
  }

  #passageOf(node: Node): Passage | undefined {
    const place = this.#places.get(node)
    return place === undefined ? undefined : this.#passages[this.#nodes[place]!.passage]
  }

  #firstNodeOf = (passage: number): number => this.#passages[passage]?.first ?? this.#nodes.length

  /** The text of each block, and the passage that it was. */
  #collectPieces(nodes: readonly Node[], range: Range): Piece[] {
    const groups: { passage?: number; nodes: Node[] }[] = []
    this.#findOrigins(nodes, range).forEach((origin, index) => {
      const passage = origin === undefined ? undefined : this.#nodes[origin]!.passage
      const group = groups.at(-1)
      if (group && passage !== undefined && group.passage === passage) group.nodes.push(nodes[index]!)
      else groups.push({ passage, nodes: [nodes[index]!] })
    })
    return groups.map(({ passage, nodes }) => {
      const old = passage === undefined ? undefined : this.#passages[passage]!
      if (old && isSame(old.nodes, nodes)) return { passage, text: old.source, isTouched: false }
      const text = restoreLineEnds(old?.source ?? '', this.#compose(nodes, old), this.#lineEnd)
      return { passage, text, isTouched: true }
    })
  }

  /** For each node the one that it was when the note was read. */
  #findOrigins(nodes: readonly Node[], range: Range): (number | undefined)[] {
    const used = new Set<number>()
    const take = (origin = -1) => {
      if (origin < range.from || origin >= range.to || used.has(origin)) return undefined
      used.add(origin)
      return origin
    }
    const origins = nodes.map((node) => take(this.#places.get(node)))
    // What was changed stands between what was not.
    for (let start = 0; start < nodes.length; start++) {
      if (origins[start] !== undefined) continue
      let end = start
      while (end < nodes.length && origins[end] === undefined) end++
      const from = start > 0 ? origins[start - 1]! + 1 : range.from
      const to = end < nodes.length ? origins[end]! : range.to
      const free: number[] = []
      for (let origin = from; origin < to; origin++) if (!used.has(origin)) free.push(origin)
      const isOneEach = free.length === end - start
      for (let index = start; index < end && free.length > 0; index++) {
        const same = isOneEach ? 0 : free.findIndex((origin) => this.#nodes[origin]!.node.eq(nodes[index]!))
        const [origin] = free.splice(0, Math.max(0, same) + 1).slice(-1)
        origins[index] = take(origin)
      }
      start = end
    }
    return origins
  }

  #compose(changed: readonly Node[], old?: Passage): string {
    const { write } = this.#dialect
    if (changed.length === 1 && changed[0]!.type.name === 'sourceBlock') return changed[0]!.textContent
    const nodes = this.#linkAddresses(changed.map(settle))
    const written = write(nodes)
    const says = (text: string) => this.#says(text, nodes, written)
    if (old?.source) {
      const source = old.source.replaceAll('\r\n', '\n')
      for (const carried of carryOver(source, write(old.nodes.map(settle)), written)) {
        const text = carried.trimEnd()
        if (says(text)) return relaxChange(source, text, says)
      }
    }
    const fresh = relax(written, says) ?? this.#writeTags(nodes, says) ?? written
    const alike = markAlike(old?.source ?? '', fresh)
    return says(alike) || !says(fresh) ? alike : fresh
  }

  /** Addresses that were typed are links as soon as they are read, and what is escaped in them would lead elsewhere. */
  #linkAddresses(nodes: readonly Node[]): readonly Node[] {
    for (const hasTags of [false, true]) {
      const written = this.#dialect.write(nodes, hasTags)
      const plain = written.replaceAll(WRITTEN_ADDRESSES, unmark)
      if (plain === written) return nodes
      const read = this.#readAgain(plain)
      if (read && wordsOf(read) === wordsOf(nodes)) return read
    }
    return nodes
  }

  /** Where signs of several formats meet, some of them may be taken for text. */
  #writeTags(nodes: readonly Node[], says: (text: string) => boolean): string | undefined {
    const { write } = this.#dialect
    const tagged = write(nodes, true)
    const isClear = wordsOf(this.#readAgain(write(nodes))) === wordsOf(nodes)
    return relax(tagged, says) ?? (isClear ? undefined : tagged)
  }

  /** Whether the editor would read these nodes from the text. */
  #says(text: string, nodes: readonly Node[], written: string): boolean {
    const again = this.#readAgain(text)
    if (again?.join() !== nodes.join() || this.#dialect.write(again) !== written) return false
    // "2. 2. Homework" is a list within a list elsewhere, and would come back as source.
    if ((MARKED_ITEM.test(text) || TEXT_BELOW_TASK.test(text)) && !this.#isShownAs(text, nodes, written))
      return false
    // Two dollars without an end would reach as far as the next formula, and code to the end of the note.
    const isEnded = () => this.#readAgain(`${text}\n\n$$\nx\n$$`)?.at(-1)?.type.name === 'blockMath'
    return !/\$\$|```|~~~/.test(text) || isEnded()
  }

  /** Whether other programs show the text as they show what the editor writes for its nodes. */
  #isShownAs(text: string, nodes: readonly Node[], written: string): boolean {
    const { show, write } = this.#dialect
    const shown = show(text, this.#definitions)
    return shown === show(written) || shown === show(write(nodes, true))
  }

  /** Undefined for what the editor has no nodes for. */
  #readAgain(text: string): readonly Node[] | undefined {
    try {
      return this.#dialect.read(this.schema, text, this.#definitions).map(settle)
    } catch {
      return undefined
    }
  }

  /** Two blocks without a blank line between them may have become one. */
  #keepsApart(before: Piece, gap: string, after: Piece): boolean {
    if ((!before.isTouched && !after.isTouched) || /\n[ \t]*\r?\n/.test(gap)) return true
    const { show } = this.#dialect
    return show(before.text + gap + after.text) === show(`${before.text}\n\n${after.text}`)
  }
}

/** Definitions that stand in a row are one block to look at. */
function joinForeign(blocks: Block[]): Block[] {
  const joined: Block[] = []
  for (const block of blocks) {
    const last = joined.at(-1)
    const isOne = last?.kind === block.kind && FOREIGN.has(block.kind) && !last.text.endsWith('\n\n')
    if (isOne) last.text += block.text
    else joined.push({ ...block })
  }
  return joined
}

const NUMBER = /^(\d+)([.)])(?=\s|$)/
/** An item whose text begins with a number or box. */
const MARKED_ITEM =
  /^[ \t>]*(?:(?:[-*+]|\d+[.)])[ \t]+(?:\[[ x]\][ \t]+)?\d+[.)]|(?:[-*+][ \t]+\[[ x]\]|\d+[.)])[ \t]+\[[ x]\])(?=\s|$)/im

/** Elsewhere it is another line of the task. */
const TEXT_BELOW_TASK = /^[ \t>]*[-*+][ \t]+\[[ x]\][ \t][^]*\n(?![ \t>]|[-*+][ \t]|\d+[.)][ \t])\S/im

/** Two lists behind each other would be one, in which the second goes on counting, if it didn't have another sign. */
function partLists(before: string, text: string): string {
  const sign = NUMBER.exec(text)?.[2]
  if (!sign || NUMBER.exec(before)?.[2] !== sign) return text
  return text.replace(new RegExp(NUMBER, 'gm'), `$1${sign === '.' ? ')' : '.'}`)
}

interface Piece {
  passage: number | undefined
  text: string
  isTouched: boolean
}

/** Formats can be written by signs and by tags. */
const countLetters = (text: string): number =>
  text.replaceAll(/<\/?(?:strong|em|s)>/gi, '').match(/[\p{L}\p{N}]/gu)?.length ?? 0
const wordsOf = (blocks?: readonly Node[]) => blocks?.map(({ textContent }) => textContent).join('\n')
const isBlank = (node: Node): boolean =>
  node.isTextblock && !node.type.spec.code && settle(node).childCount === 0
const isSame = (a: readonly Node[], b: readonly Node[]): boolean =>
  a.length === b.length && a.every((node, index) => node.eq(b[index]!))

/** Not those that are marked already. */
const WRITTEN_ADDRESSES =
  /(?<!<|\]\()(?:(?:https?:\/\/|www\.)(?:(?!&gt;)[^\s<])+|[^\s<]+@(?:(?!&gt;)[^\s<])+)/gi

const ENTITIES: Record<string, string> = { lt: '<', gt: '>', amp: '&' }
/** What is escaped in case it means something, by kind. */
const ESCAPED_MARKS = [/\\([[\]])/g, /\\(_)/g, /\\(\*)/g, /\\(~)/g, /\\(`)/g, /&(lt|gt|amp);/g]
/** Prices and the beginnings of lines, which other programs take for more than this one does. */
const ESCAPES = [...ESCAPED_MARKS, /\\([$])/g, /\\([-+#=.)])/g]

/** Without the marks that nobody needs, as in "[[another note]]" or around an address. */
function relax(text: string, says: (text: string) => boolean, escapes = ESCAPES): string | undefined {
  const free = text.replaceAll(/<((?:https?:\/\/|[^\s<>:/]+@)[^\s<>]+)>/g, '$1')
  const start = [free, text].find(says)
  return escapes.reduce((best, kind) => {
    const bare = best?.replaceAll(kind, (_, letter: string) => ENTITIES[letter] ?? letter)
    return bare !== best && says(bare!) ? bare : best
  }, start)
}

/** The same for what was written since. What stood there before keeps its marks. */
function relaxChange(before: string, text: string, says: (text: string) => boolean): string {
  const [head, tail] = findSameEnds(before, text)
  const change = text.slice(head, text.length - tail)
  if (!/[\\&<]/.test(change)) return text
  const insert = (part: string) => text.slice(0, head) + part + text.slice(text.length - tail)
  return insert(relax(change, (part) => says(insert(part)), ESCAPED_MARKS) ?? change)
}
