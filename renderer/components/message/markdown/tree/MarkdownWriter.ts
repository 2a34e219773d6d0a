import type { Element, Root as HtmlRoot } from 'hast'
import type { FootnoteReference, Root } from 'mdast'
import {
  Children,
  cloneElement,
  createElement,
  isValidElement,
  type ReactElement,
  type ReactNode,
} from 'react'
import Markdown, { type Components, defaultUrlTransform, type UrlTransform } from 'react-markdown'
import rehypeSanitize from 'rehype-sanitize'
import { joinFigures } from '@shared/markdown/figures'
import { remarkFormulas } from '@shared/markdown/formulas'
import { markdownSyntax } from '@shared/markdown/readMarkdown'
import { remarkAnswer } from '@shared/markdown/remarkAnswer'
import { remarkCjk } from '@shared/markdown/remarkCjk'
import type { Pluggable, PluggableList, Processor } from 'unified'

import { countEquations } from '../elements/equationNumbers'
import { createSlugger, rehypeHeadingIds } from '../html/headingIds'
import { holdFormulas } from '../html/holdFormulas'
import { limitDepth } from '../html/limitDepth'
import { createMarkdownSanitizeSchema } from '../html/sanitizeSchema'
import { markShortCells } from '../html/shortCells'
import { closeDrawings, rehypePrefixSvgReferences, rehypeScalableSvg } from '../html/svg'
import { getCodeBlockId } from '../source/codeBlocks'
import { remarkAlerts } from '../syntax/remarkAlerts'
import { remarkTables } from '../syntax/remarkTables'
import { BlockCutter, joinPieces } from './longBlocks'
import { describePassage, type Passage, PassageReader } from './PassageReader'
import { forEachElement, textOf } from './walk'

export interface WriterOptions {
  /** Part of the headings' ids. */
  id: string
  components?: Components
  /** A text that an editor may have wrapped, and no answer of a model. */
  isFile?: boolean
  /** False where a single dollar is just a dollar. */
  singleDollarMath?: boolean
  /** They see one passage at a time, and the same one again when it is written anew. */
  extraRemarkPlugins?: PluggableList
  extraRehypePlugins?: PluggableList
  disallowedElements?: readonly string[]
  footnoteLabel?: string
}

/** What came before a passage, as far as it matters to it. */
interface Place {
  blocks: number
  codeBlocks: number
  drawings: number
  /** Those with numbers. */
  equations: number
  headings: ReadonlyMap<string, number>
  /** In the order of their first mention. */
  footnotes: readonly string[]
}

interface Written {
  from: Place
  to: Place
  /** There is HTML in it, and no plug-in to read it: the tags are left out. */
  lacksHtml: boolean
  blocks: ReactNode[]
}

const schema = createMarkdownSanitizeSchema()
const svgPlugins: PluggableList = [rehypeScalableSvg, [rehypePrefixSvgReferences, schema.clobberPrefix]]
const START: Place = {
  blocks: 0,
  codeBlocks: 0,
  drawings: 0,
  equations: 0,
  headings: new Map(),
  footnotes: [],
}
/** So many blocks stand together. */
const STRETCH = 32
const EMPTY_NOTE = describePassage('', { type: 'root', children: [] })

/**
 * Turns a text that grows into elements. Every block keeps its element until the block itself changes, so that React
 * has nothing to do for what is finished.
 */
export class MarkdownWriter {
  private readonly reader: PassageReader
  private readonly written = new WeakMap<Passage, Written>()
  private readonly cutter = new BlockCutter()
  private stretches: { blocks: readonly ReactNode[]; element: ReactNode }[] = []
  private readonly notes = new WeakMap<Passage, [label: string, note: Passage][]>()

  constructor(private readonly options: WriterOptions) {
    const { isFile, singleDollarMath, extraRemarkPlugins = [] } = options
    const syntax = markdownSyntax({ isAnswer: !isFile, singleDollarMath })
    this.reader = new PassageReader([...syntax, ...extraRemarkPlugins])
  }

  /**
   * Without `rehypeRaw` the text is shown without its HTML, and the answer says so. `complete` gets the end of the text,
   * which may break off anywhere.
   */
  write(
    text: string,
    { rehypeRaw, complete }: { rehypeRaw?: Pluggable; complete?: (end: string) => string } = {},
  ): { stretches: ReactNode[]; lacksHtml: boolean } {
    const passages = this.reader.read(text, complete)
    const blocks: ReactNode[] = []
    let place = START
    let lacksHtml = false
    for (const passage of passages) {
      const written = this.writeOnce(passage, place, rehypeRaw)
      blocks.push(...written.blocks)
      place = written.to
      lacksHtml ||= written.lacksHtml
    }
    const stretches = this.joinBlocks(blocks)
    if (place.footnotes.length > 0) stretches.push(this.writeFootnotes(passages, place, rehypeRaw))
    return { stretches, lacksHtml }
  }

  /**
   * The browser leaves out a stretch that is out of sight, and React one in which nothing has changed: a text of ten
   * thousand paragraphs costs what is seen of it.
   */
  private joinBlocks(blocks: readonly ReactNode[]): ReactNode[] {
    const count = Math.ceil(blocks.length / STRETCH)
    this.stretches = Array.from({ length: count }, (_, index) => {
      const known = this.stretches[index]
      const own = blocks.slice(index * STRETCH, (index + 1) * STRETCH)
      if (known?.blocks.length === own.length && own.every((block, at) => block === known.blocks[at]))
        return known
      const isBelowHeading = isHeading(blocks[index * STRETCH - 1])
      const properties = {
        key: index,
        className: 'stretch',
        'data-below-heading': isBelowHeading || undefined,
      }
      return { blocks: own, element: createElement('div', properties, own) }
    })
    return this.stretches.map(({ element }) => element)
  }

  /** Again only when something before the passage has changed, or its HTML can be read at last. */
  private writeOnce(passage: Passage, from: Place, rehypeRaw?: Pluggable): Written {
    const known = this.written.get(passage)
    if (known && !(known.lacksHtml && rehypeRaw) && isSamePlace(known.from, from)) return known
    const written =
      this.writeLongBlock(passage, from, rehypeRaw) ?? this.writeInAnyCase(passage, from, rehypeRaw)
    this.written.set(passage, written)
    return written
  }

  /** Only the rows or items that are new. */
  private writeLongBlock(passage: Passage, from: Place, rehypeRaw?: Pluggable): Written | undefined {
    const pieces: Written[] = []
    let to = from
    for (const piece of this.cutter.cut(passage) ?? []) {
      // The table or list is counted once.
      const start = pieces.length > 0 ? { ...to, blocks: to.blocks - 1 } : from
      const written = this.writeOnce(piece, start, rehypeRaw)
      pieces.push(written)
      to = written.to
    }
    const blocks = joinPieces(pieces.map((piece) => piece.blocks))
    return blocks && { from, to, lacksHtml: pieces.some(({ lacksHtml }) => lacksHtml), blocks }
  }

  /** Tags that lie thousands deep in each other, as when a model opens one after the other, are left out. */
  private writeInAnyCase(passage: Passage, from: Place, rehypeRaw?: Pluggable): Written {
    try {
      return this.writePassage(passage, from, rehypeRaw)
    } catch (error) {
      if (!rehypeRaw || !(error instanceof RangeError)) throw error
      return { ...this.writePassage(passage, from), lacksHtml: false }
    }
  }

  private writePassage(
    { source, tree, targets, hasHtml }: Passage,
    from: Place,
    rehypeRaw?: Pluggable,
  ): Written {
    let { headings } = from
    const countHeading = (name: string): number => {
      const count = headings.get(name) ?? 0
      // A long text has thousands, and most passages none.
      headings = new Map(headings).set(name, count + 1)
      return count
    }
    const footnotes = [...from.footnotes]
    let { codeBlocks, drawings, equations } = from

    const { id, components, isFile, disallowedElements } = this.options
    const { extraRemarkPlugins = [], extraRehypePlugins = [] } = this.options
    const closeAll = () => (html: HtmlRoot) => void (drawings = closeDrawings(html, id, drawings))
    const document = Markdown({
      children: source,
      remarkPlugins: [
        [readAs, { type: 'root', children: [...targets, ...tree.children] }],
        remarkFormulas,
        ...(isFile ? [] : [remarkAnswer]),
        remarkCjk,
        remarkAlerts,
        remarkTables,
        () => joinFigures,
        ...extraRemarkPlugins,
      ],
      remarkRehypeOptions: { handlers: { footnoteReference: mentionFootnote(footnotes) } },
      rehypePlugins: [
        ...(hasHtml && rehypeRaw ? [rehypeRaw] : []),
        [rehypeSanitize, schema],
        limitDepth,
        // Not by a look at the source: a tag can be written in many ways.
        ...(hasHtml ? [...svgPlugins, closeAll] : []),
        markShortCells,
        holdFormulas,
        [rehypeHeadingIds, { prefix: `heading-${id}`, slugger: createSlugger(countHeading) }],
        () => (html: HtmlRoot) => void (codeBlocks = nameCodeBlocks(html, source, codeBlocks)),
        () => (html: HtmlRoot) => void (equations = markEquations(html, equations)),
        ...extraRehypePlugins,
      ],
      components,
      disallowedElements,
      urlTransform,
    }) as ReactElement<{ children?: ReactNode }>

    // All blocks of a text are neighbours: one that moves into a passage of its own stays the same element.
    const blocks = Children.toArray(document.props.children)
      .filter((block) => block !== '\n')
      .map((block, index) =>
        isValidElement(block) ? cloneElement(block, { key: from.blocks + index }) : block,
      )
    const to = { blocks: from.blocks + blocks.length, codeBlocks, drawings, equations, headings, footnotes }
    return { from, to, lacksHtml: hasHtml && !rehypeRaw, blocks }
  }

  private writeFootnotes(passages: readonly Passage[], place: Place, rehypeRaw?: Pluggable): ReactNode {
    const definitions = new Map(passages.flatMap((passage) => this.notesOf(passage)).toReversed())
    const notes: ReactNode[] = []
    // A note may mention others, which are then added.
    for (let next = place; notes.length < next.footnotes.length;) {
      const label = next.footnotes[notes.length]!
      const note = definitions.get(label) ?? EMPTY_NOTE
      const { blocks, to } = this.writeOnce(note, { ...next, blocks: 0 }, rehypeRaw)
      notes.push(createElement('li', { key: label }, blocks))
      next = to
    }
    // Whoever copies the notes doesn't see it.
    const className = 'sr-only select-none'
    const title = createElement('h4', { className }, this.options.footnoteLabel ?? 'Footnotes')
    return createElement(
      'section',
      { key: 'footnotes', className: 'footnotes' },
      title,
      createElement('ol', null, notes),
    )
  }

  /** The footnotes that a passage defines. Each is written like a passage with the same source and links. */
  private notesOf(passage: Passage): [label: string, note: Passage][] {
    const known = this.notes.get(passage)
    if (known) return known
    const notes = passage.defines
      .filter((node) => node.type === 'footnoteDefinition')
      .map(({ identifier, children }): [string, Passage] => [
        identifier,
        { ...passage, tree: { type: 'root', children } },
      ])
    this.notes.set(passage, notes)
    return notes
  }
}

function isHeading(block: ReactNode): boolean {
  if (!isValidElement<{ node?: Element }>(block)) return false
  const { type, props } = block
  return /^h[1-6]$/.test(typeof type === 'string' ? type : (props.node?.tagName ?? ''))
}

/** For a text that has been read already. */
export function readAs(this: Processor, tree: Root): void {
  this.parser = () => tree
}

/** Numbers footnotes across passages. */
const mentionFootnote =
  (footnotes: string[]) =>
  (_: unknown, { identifier }: FootnoteReference): Element => {
    if (!footnotes.includes(identifier)) footnotes.push(identifier)
    const number = { type: 'text' as const, value: `[${footnotes.indexOf(identifier) + 1}]` }
    const properties = { href: `#fn-${encodeURIComponent(identifier)}`, dataFootnoteRef: true }
    const link: Element = { type: 'element', tagName: 'a', properties, children: [number] }
    return { type: 'element', tagName: 'sup', properties: {}, children: [link] }
  }

/**
 * Marks code blocks with the id by which a new version is written back, and one that is still being written; answers how
 * many there are now.
 */
function nameCodeBlocks(html: HtmlRoot, source: string, count: number): number {
  forEachElement(html, (pre) => {
    const [code] = pre.children
    if (
      pre.tagName !== 'pre' ||
      code?.type !== 'element' ||
      String(code.properties.className).includes('math-display')
    )
      return
    const block = source.slice(pre.position?.start.offset, pre.position?.end.offset)
    // A page that stands in the text as it is.
    if (block.startsWith('<')) return
    pre.properties['data-code-block-id'] = getCodeBlockId(count, textOf(code).replace(/\n$/, ''))
    if (isOpenFence(block)) pre.properties['data-open'] = ''
    count += 1
  })
  return count
}

/** Tells displayed formulas with which number they begin; answers how many equations have one now. */
function markEquations(html: HtmlRoot, count: number): number {
  forEachElement(html, (code) => {
    const classes = String(code.properties.className)
    if (!classes.includes('language-math') || classes.includes('math-inline')) return
    const own = countEquations(textOf(code))
    if (own) code.properties['data-first-number'] = count + 1
    count += own
  })
  return count
}

function isOpenFence(block: string): boolean {
  const [, fence] = /^(`{3,}|~{3,})/.exec(block) ?? []
  if (!fence) return false
  const lastLine = block
    .slice(block.indexOf('\n') + 1)
    .split('\n')
    .at(-1)!
  const mark = lastLine.replace(/^[ \t>]+/, '').trimEnd()
  return !block.includes('\n') || !(mark.startsWith(fence) && /^(.)\1*$/.test(mark))
}

/** Small pictures may stand in the text itself. */
const urlTransform: UrlTransform = (url, key) =>
  key === 'src' && /^data:image\/(?:png|jpeg);/i.test(url) ? url : defaultUrlTransform(url)

function isSamePlace(a: Place, b: Place): boolean {
  if (a === b) return true
  return (
    a.blocks === b.blocks &&
    a.codeBlocks === b.codeBlocks &&
    a.drawings === b.drawings &&
    a.equations === b.equations &&
    a.footnotes.join() === b.footnotes.join() &&
    JSON.stringify([...a.headings]) === JSON.stringify([...b.headings])
  )
}
