import { createParser } from '@shared/markdown/createParser'
import { forEachNode } from '@shared/markdown/forEachNode'
import type { Code, Definition, FootnoteDefinition, Root, RootContent } from 'mdast'
import type { PluggableList } from 'unified'

import { countOpenElements } from './openElements'

/** A stretch of a text that can be read and shown by itself: a paragraph, a list, a table, a code block. */
export interface Passage {
  readonly source: string
  /** Its offsets count from the beginning of the source. */
  readonly tree: Root
  /** The beginning of what follows, by which it has ended; undefined while it may go on. */
  readonly next: string | undefined
  /** What it defines for the whole text. */
  readonly defines: readonly (Definition | FootnoteDefinition)[]
  /** The labels by which it refers to definitions, and the targets of the links among them. */
  readonly references: readonly string[]
  readonly targets: readonly Definition[]
  readonly hasHtml: boolean
}

/** By label, which for footnotes begins with "^". */
type Definitions = ReadonlyMap<string, Definition | FootnoteDefinition>

/** Enough of a line to know that it doesn't go on with the list above it. */
const BEGUN = /^[ \t]*(?:[^\s\d*+-]|[*+-]\S|\d+(?:[^\d.)]|[.)]\S))/
const LENGTH_OF_NEXT = 16
/**
 * Reads a text again and again while it grows, and each time only what is new: a passage that has not changed is the
 * same object as before. Reading is most of the work of showing an answer.
 */
export class PassageReader {
  private passages: readonly Passage[] = []
  /** The text of all but the last passages: most of it need not be looked at again passage by passage. */
  private ended = { text: '', passages: 0 }
  private definitions: Definitions = new Map()
  private readonly parseSource: (source: string) => Root

  /** The plug-ins say what a text may hold, such as tables or formulas. */
  constructor(plugins: PluggableList) {
    this.parseSource = createParser(plugins)
  }

  /** `complete` has the last word on the end of the text, which may break off anywhere. */
  read(text: string, complete = (end: string) => end): readonly Passage[] {
    const { kept, start } = this.keepEnded(text)
    const rest = complete(text.slice(start))
    const open = this.passages[kept.length]
    if (rest === (open?.source ?? '') && open?.next === undefined) return this.passages

    const known = definitionsOf(kept)
    const goneOn = open && this.goOn(open, rest, known)
    let added = divide(goneOn ?? this.parse(rest, known), rest)
    // What was read before may mention what is defined only now.
    if (goneOn && added.some(({ defines }) => defines.length > 0))
      added = divide(this.parse(rest, known), rest)

    const all = definitionsOf([...kept, ...added])
    // Definitions often stand at the end, and make links of what was plain text until then.
    const news = [...all.keys()].filter((label) => !this.definitions.has(label))
    const earlier = kept.map((passage) => {
      const isOutdated =
        mentioned(passage.source, news).length > 0 ||
        // What is being written may be a definition at one moment and none at the next.
        passage.references.some((label) => !all.has(label))
      return isOutdated
        ? describePassage(passage.source, this.parse(passage.source, all), passage.next)
        : passage
    })
    this.definitions = all
    return (this.passages = [...earlier, ...added].map((passage) => withTargets(passage, all)))
  }

  /** The passages that have not changed and are over, and where they end. */
  private keepEnded(text: string): { kept: Passage[]; start: number } {
    const { ended } = this
    const isGrown = text.slice(0, ended.text.length) === ended.text
    const kept = isGrown ? this.passages.slice(0, ended.passages) : []
    let start = isGrown ? ended.text.length : 0
    const before = { text: text.slice(0, start), passages: kept.length }
    for (const passage of this.passages.slice(kept.length)) {
      const { source, next } = passage
      const end = start + source.length
      if (!next || !text.startsWith(source, start) || !text.startsWith(next, end)) break
      before.text = text.slice(0, start)
      before.passages = kept.push(passage) - 1
      start = end
    }
    this.ended = before
    return { kept, start }
  }

  /** References are recognised only where their definitions are known. */
  private parse(source: string, definitions: Definitions): Root {
    const labels = mentioned(source, [...definitions.keys()])
    if (labels.length === 0) return this.parseSource(source)
    // The comment keeps an indented beginning of the source from going on with a footnote.
    const lines = [...labels.map((label) => `[${label}]: x`), '<!---->', '']
    const preamble = lines.join('\n\n')
    const tree = this.parseSource(preamble + source)
    moveBy(tree, -preamble.length)
    tree.children = tree.children.filter(({ position }) => position!.start.offset! >= 0)
    return tree
  }

  /** A long list or table is read from its last item on, and code from its last line. */
  private goOn(passage: Passage, rest: string, definitions: Definitions): Root | undefined {
    const { source, tree, next, defines } = passage
    const container = tree.children.at(-1)
    // The end of a passage may refer to what its beginning defines.
    if (next !== undefined || defines.length > 0) return undefined
    if (container?.type === 'code') return this.goOnWithCode(passage, container, rest, definitions)
    if (container?.type !== 'list' && container?.type !== 'table') return undefined
    const items: RootContent[] = container.children
    const lineOf = (item: RootContent | undefined) =>
      source.lastIndexOf('\n', item!.position!.start.offset! - 1) + 1
    const index = items.findLastIndex((item) => {
      const lineEnd = source.indexOf('\n', lineOf(item))
      return lineEnd >= 0 && rest.startsWith(source.slice(0, lineEnd + 1))
    })
    if (index < 2) return undefined

    const from = lineOf(items[index])
    const header = container.type === 'table' ? source.slice(lineOf(items[0]), lineOf(items[1])) : ''
    const end = this.parse(header + rest.slice(from), definitions)
    const [more, ...others] = end.children
    if (more?.type !== container.type) return undefined
    moveBy(end, from - header.length)
    const whole = {
      ...container,
      ...('spread' in more && 'spread' in container && { spread: container.spread || more.spread }),
      position: { start: container.position!.start, end: more.position!.end },
      children: [...items.slice(0, index), ...more.children.slice(header ? 1 : 0)],
    } as RootContent
    return { type: 'root', children: [...tree.children.slice(0, -1), whole, ...others] }
  }

  private goOnWithCode(
    { source, tree }: Passage,
    code: Code,
    rest: string,
    definitions: Definitions,
  ): Root | undefined {
    const start = source.lastIndexOf('\n', code.position!.start.offset! - 1) + 1
    const body = source.indexOf('\n', start) + 1
    const fence = source.slice(start, body)
    const lines = code.value.slice(0, code.value.trimEnd().lastIndexOf('\n') + 1)
    const from = body + lines.length
    // Indented code has no fence, and lines that lose their indentation are not those of the source.
    const isPlain = /^ {0,3}[`~][^\r]*\r?\n/.test(fence) && source.startsWith(lines, body)
    if (!lines || !isPlain || !rest.startsWith(source.slice(0, from))) return undefined

    const end = this.parse(fence + rest.slice(from), definitions)
    const [more, ...others] = end.children
    if (more?.type !== 'code' || !more.value) return undefined
    moveBy(end, from - fence.length)
    const position = { start: code.position!.start, end: more.position!.end }
    const whole: Code = { ...code, value: lines + more.value, position }
    return { type: 'root', children: [...tree.children.slice(0, -1), whole, ...others] }
  }
}

/** Cuts where an empty line stands between two blocks, unless a piece of HTML goes on across it. */
function divide({ children }: Root, source: string): Passage[] {
  const passages: Passage[] = []
  let start = 0
  let nodes: RootContent[] = []
  const close = (end: number) => {
    const tree: Root = { type: 'root', children: nodes }
    if (start > 0) moveBy(tree, -start)
    passages.push(
      describePassage(source.slice(start, end), tree, source.slice(end, end + LENGTH_OF_NEXT) || undefined),
    )
    start = end
    nodes = []
  }
  for (const node of children) {
    const last = nodes.at(-1)
    const line = source.lastIndexOf('\n', node.position!.start.offset! - 1) + 1
    const isApart = last && /\n[ \t]*\n/.test(source.slice(last.position!.end.offset!, line))
    const hasBegun = BEGUN.test(source.slice(line, line + LENGTH_OF_NEXT)) || source.includes('\n', line)
    if (isApart && hasBegun && countOpenElements(nodes) === 0) close(line)
    nodes.push(node)
  }
  close(source.length)
  return passages
}

export function describePassage(source: string, tree: Root, next?: string): Passage {
  const defines: (Definition | FootnoteDefinition)[] = []
  const references = new Set<string>()
  let hasHtml = false
  forEachNode(tree, (node) => {
    if (node.type === 'html') hasHtml = true
    else if (node.type === 'definition' || node.type === 'footnoteDefinition') defines.push(node)
    else if (node.type === 'linkReference' || node.type === 'imageReference') references.add(node.identifier)
    else if (node.type === 'footnoteReference') references.add(`^${node.identifier}`)
  })
  return { source, tree, next, defines, references: [...references], targets: [], hasHtml }
}

const definitionsOf = (passages: readonly Passage[]): Definitions =>
  new Map(
    passages
      .flatMap(({ defines }) => defines)
      // The first one counts.
      .toReversed()
      .map((node) => [node.type === 'definition' ? node.identifier : `^${node.identifier}`, node]),
  )

/** Those of the labels that the source may refer to. */
function mentioned(source: string, labels: readonly string[]): readonly string[] {
  if (labels.length === 0) return labels
  const words = foldCase(source.replace(/\s+/g, ' '))
  return labels.filter((label) => words.includes(`[${foldCase(label)}`))
}

/** As the parser compares labels: "ß" is "SS". */
const foldCase = (text: string): string => text.toLowerCase().toUpperCase()

function withTargets(passage: Passage, definitions: Definitions): Passage {
  const targets = passage.references
    .map((label) => definitions.get(label))
    .filter((node) => node?.type === 'definition')
  const isSame =
    targets.length === passage.targets.length &&
    targets.every(({ url, title }, index) => {
      const known = passage.targets[index]!
      return url === known.url && title === known.title
    })
  return isSame ? passage : { ...passage, targets }
}

function moveBy(tree: Root, distance: number): void {
  forEachNode(tree, ({ position }) => {
    if (!position) return
    position.start.offset! += distance
    position.end.offset! += distance
  })
}
