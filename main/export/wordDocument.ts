import {
  AlignmentType,
  BorderStyle,
  Document,
  ExternalHyperlink,
  type FileChild,
  FootnoteReferenceRun,
  HeadingLevel,
  ImageRun,
  type INumberingOptions,
  type IParagraphOptions,
  type IRunOptions,
  LevelFormat,
  Packer,
  Paragraph,
  type ParagraphChild,
  Tab,
  Table,
  TableCell,
  TableRow,
  TextRun,
  WidthType,
} from 'docx'
import type {
  FootnoteDefinition,
  List,
  Nodes,
  Parents,
  PhrasingContent,
  RootContent,
  Table as TableNode,
} from 'mdast'

import { PROGRAM_NAME } from '../core/program.ts'
import type { Drawing } from '../../shared/ipc/export.ts'
import { forEachNode } from '../../shared/markdown/forEachNode.ts'
import { joinFigures } from '../../shared/markdown/figures.ts'
import { type Formula, isDisplayed, sourceOfFormula } from '../../shared/markdown/formulas.ts'
import { readMarkdown } from '../../shared/markdown/readMarkdown.ts'
import type { Tagged } from '../../shared/markdown/readTags.ts'
import { withoutHtml } from '../../shared/markdown/withoutHtml.ts'
import { beginsAtRight, LETTERS_FROM_RIGHT } from '../../shared/utils/beginsAtRight.ts'
import { showDrawings } from './drawings.ts'
import { centerFormula, writeWordFormula } from './wordFormula.ts'
import { readPictures, type WordPicture } from './wordPictures.ts'

export interface WordPayload {
  markdown: string
  /** The file that the text comes from; addresses of pictures may be relative to it. */
  sourcePath?: string
  /** What stands in the place of code. */
  drawings?: readonly Drawing[]
  /** Of the program. */
  language?: string
}

/** In half points. */
const TEXT_SIZE = 24
const CODE_SIZE = 20
/** What fits between the margins, in points of the screen. */
const MOST_WIDE = 600
const MOST_HIGH = 800
/** In twentieths of a point, as all below: a point of the screen. */
const PIXEL = 15
const INDENT = 720
/** Of a page, a bold letter, and what stands beside the text of a cell. */
const [TEXT_WIDTH, LETTER, CELL_GAP] = [9026, 150, 240]
const WIDE_LETTER = /[\p{sc=Han}\p{sc=Hira}\p{sc=Kana}\p{sc=Hang}\u3000-\u303F\uFF01-\uFF60]/gu
/** Longer words and texts in a table get no more room for it. */
const [LONGEST_WORD, LONGEST_TEXT] = [30, 100]
/** Smaller than this, a picture in a table shows nothing. */
const LEAST_PICTURE = 6 * LETTER
/** Counted from 0. */
const DEEPEST_LEVEL = 8
/** Below a block, and between the items of a list. */
const [GAP, ITEM_GAP] = [160, 60]
/** Beside Arial. Word would take one with serifs, and Chinese letters for Japanese ones. */
const OTHER_FONTS: Partial<Record<string, string>> = { 'ja-JP': 'Yu Gothic', 'zh-TW': 'Microsoft JhengHei' }
const CHINESE_FONT = 'Microsoft YaHei'
const NOTE = { style: 'FootnoteText', spacing: { after: GAP / 4 } } as const
const LINE = { style: BorderStyle.SINGLE, size: 4, color: 'D8DEE4' }
const LINK = { style: 'Hyperlink', color: '0000FF', underline: { type: 'single' } } as const
const CODE = { font: 'Consolas', size: CODE_SIZE } as const
const LOOKS: Record<Tagged['tag'], IRunOptions> = {
  sub: { subScript: true },
  sup: { superScript: true },
  u: { underline: { type: 'single' } },
  mark: { highlight: 'yellow' },
  kbd: CODE,
}
const HEADINGS = [
  HeadingLevel.HEADING_1,
  HeadingLevel.HEADING_2,
  HeadingLevel.HEADING_3,
  HeadingLevel.HEADING_4,
  HeadingLevel.HEADING_5,
  HeadingLevel.HEADING_6,
]
const ALIGNMENTS = { left: AlignmentType.LEFT, center: AlignmentType.CENTER, right: AlignmentType.RIGHT }
/** Word refuses a document that holds them. */
// oxlint-disable-next-line no-control-regex -- they are what it is about.
const FORBIDDEN = /[\0-\x08\v\f\x0E-\x1F\uFFFE\uFFFF]/g

export async function buildWordDocument(payload: WordPayload): Promise<Buffer> {
  const { elements, numberings } = await convertMarkdownToDocxElements(payload)
  const { language = '' } = payload
  const eastAsia = OTHER_FONTS[language] ?? CHINESE_FONT
  const run = { font: { ascii: 'Arial', hAnsi: 'Arial', cs: 'Arial', eastAsia }, size: TEXT_SIZE }
  const document = new Document({
    creator: PROGRAM_NAME,
    lastModifiedBy: PROGRAM_NAME,
    styles: { paragraphStyles: [{ id: 'Normal', name: 'Normal', run }] },
    numbering: { config: numberings },
    sections: [{ children: elements }],
  })
  return Packer.toBuffer(document)
}

/** What the parts of one text share. */
interface Text {
  /** By their addresses. */
  pictures: ReadonlyMap<string, WordPicture>
  notes: Map<string, FootnoteDefinition>
  /** Notes in the order in which the text names them. */
  named: string[]
  isInNote: boolean
  /** How wide a picture can be, in points of the screen. */
  room: number
  numberings: Numbering[]
  /** How many equations have got numbers. */
  equations: number
}
type Numbering = INumberingOptions['config'][number]

export async function convertMarkdownToDocxElements({ markdown, sourcePath, drawings }: WordPayload) {
  const root = joinFigures(
    showDrawings(withoutHtml(readMarkdown(markdown.toWellFormed().replace(FORBIDDEN, ''))), drawings),
  )
  const text: Text = {
    pictures: await readPictures(root, sourcePath),
    notes: new Map(),
    named: [],
    isInNote: false,
    room: MOST_WIDE,
    numberings: [],
    equations: 0,
  }
  forEachNode(root, (node) => {
    if (node.type === 'footnoteDefinition') text.notes.set(node.identifier, node)
  })
  const elements = convertBlocks(root.children, text)
  return { elements, numberings: text.numberings }
}

// ---- blocks ---------------------------------------------------------------------------------------------

/** What the blocks around a paragraph give to it. */
type Frame = Pick<IParagraphOptions, 'indent' | 'border' | 'style' | 'spacing'>

function convertBlocks(blocks: RootContent[], text: Text, frame: Frame = {}, gap = GAP): FileChild[] {
  return blocks.flatMap(setFormulasApart).flatMap((block, index): FileChild[] => {
    switch (block.type) {
      case 'heading': {
        const heading = HEADINGS[block.depth - 1]
        return [
          new Paragraph({
            ...frame,
            ...directionOf(block),
            heading,
            // Never alone at the end of a page.
            keepNext: true,
            spacing: { before: 2 * GAP, after: GAP / 2 },
            children: convertWords(block, text),
          }),
        ]
      }
      case 'paragraph':
        return [paragraph(convertWords(block, text), { ...frame, ...directionOf(block) })]
      case 'blockquote': {
        const left = Number(frame.indent?.left ?? 0) + INDENT / 2
        return convertBlocks(block.children, text, {
          indent: { left },
          border: { [isFromRight(block) ? 'right' : 'left']: { ...LINE, space: 8 } },
        })
      }
      case 'list':
        return convertList(block, text, frame, gap)
      case 'code': {
        const lines = block.value.split('\n')
        const runs = lines.map((line, index) => new TextRun({ ...CODE, text: line, break: index ? 1 : 0 }))
        return [
          new Paragraph({ ...frame, shading: { fill: 'F6F8FA' }, spacing: { after: GAP }, children: runs }),
        ]
      }
      case 'table':
        return [convertTable(block, text), paragraph([])]
      case 'math':
        return [paragraph([convertFormula(block, text)], frame)]
      case 'thematicBreak': {
        // Of equal ones below each other, such as those to write on, only the last would be drawn.
        const bottom = index % 2 ? LINE : { ...LINE, color: 'D8DEE5' }
        return [new Paragraph({ indent: frame.indent, border: { bottom }, spacing: { after: GAP } })]
      }
      default:
        return [] // Definitions stand where they are named.
    }
  })
}

/** A formula with a line of its own within a paragraph becomes a paragraph of its own: Word centres no other. */
function setFormulasApart(block: RootContent): RootContent[] {
  if (block.type !== 'paragraph' || !block.children.some(isLineOfFormula)) return [block]
  const blocks: RootContent[] = []
  let rest = block.children
  while (rest.length > 0) {
    const at = rest.findIndex(isLineOfFormula)
    const words = trim(at < 0 ? rest : rest.slice(0, at))
    if (words.length > 0) blocks.push({ type: 'paragraph', children: words })
    if (at < 0) break
    blocks.push({ type: 'math', value: (rest[at] as Formula).value })
    rest = rest.slice(at + 1)
  }
  return blocks
}

const isLineOfFormula = (node: PhrasingContent): boolean => node.type === 'inlineMath' && isDisplayed(node)

/** Without the blanks and line ends at its edges. */
function trim(words: readonly PhrasingContent[]): PhrasingContent[] {
  const isBlank = (word: PhrasingContent) =>
    word.type === 'break' || (word.type === 'text' && !word.value.trim())
  const isWord = (word: PhrasingContent) => !isBlank(word)
  const inner = words.slice(Math.max(0, words.findIndex(isWord)), words.findLastIndex(isWord) + 1)
  return inner.map((word, index) => {
    if (word.type !== 'text') return word
    const value = index === 0 ? word.value.trimStart() : word.value
    return { ...word, value: index === inner.length - 1 ? value.trimEnd() : value }
  })
}

const isFromRight = (block: Nodes): boolean => beginsAtRight(plainTextOf(block))

const directionOf = (block: Nodes): IParagraphOptions => ({ bidirectional: isFromRight(block) || undefined })

function plainTextOf(node: Nodes): string {
  if ('children' in node) return node.children.map(plainTextOf).join('')
  return 'value' in node ? node.value : ''
}

const paragraph = (children: ParagraphChild[], frame: IParagraphOptions = {}): Paragraph =>
  new Paragraph({ spacing: { after: GAP }, ...frame, children })

function convertList(list: List, text: Text, frame: Frame, gap: number): FileChild[] {
  const left = Number(frame.indent?.left ?? 0) + INDENT
  const indent = { left, hanging: INDENT / 2 }
  // Each list counts for itself.
  const reference = `list-${text.numberings.length}`
  // Looks come from the indent alone, but other programs and screen readers go by the level.
  const level = Math.min(Math.floor(left / INDENT) - 1, DEEPEST_LEVEL)
  const levels = Array.from({ length: level + 1 }, (_, at) => ({
    level: at,
    format: list.ordered ? LevelFormat.DECIMAL : LevelFormat.BULLET,
    text: list.ordered ? `%${at + 1}.` : '•',
    start: list.start ?? 1,
    style: { paragraph: { indent } },
  }))
  text.numberings.push({ reference, levels })
  return list.children.flatMap(({ checked, children }, index) => {
    const [first, ...rest] = children.flatMap(setFormulasApart)
    const after = index === list.children.length - 1 ? gap : ITEM_GAP
    const words = first?.type === 'paragraph' ? convertWords(first, text) : []
    const isTask = typeof checked === 'boolean'
    const box = isTask ? [new TextRun({ children: [checked ? '☑' : '☐', new Tab()] })] : []
    const head = paragraph([...box, ...words], {
      ...(first && directionOf(first)),
      numbering: isTask ? undefined : { reference, level }, // Its box is its mark.
      indent,
      spacing: { after: rest.length > 0 ? ITEM_GAP : after },
    })
    const others = first && first.type !== 'paragraph' ? [first, ...rest] : rest
    return [head, ...convertBlocks(others, text, { ...frame, indent: { left } }, after)]
  })
}

function convertTable(table: TableNode, text: Text): Table {
  const { align } = table
  const [head, ...others] = table.children
  // Markdown knows no table without a head.
  const hasHead = others.length === 0 || head!.children.some((cell) => cell.children.length > 0)
  const rows = hasHead ? table.children : others
  const { widths, letters } = measureColumns(rows, text)
  const { room } = text
  const converted = new Table({
    width: { size: 100, type: WidthType.PERCENTAGE },
    columnWidths: widths,
    visuallyRightToLeft: isFromRight(table) || undefined,
    rows: rows.map(({ children: cells }, row) => {
      const isHeader = hasHead && row === 0
      const children = cells.map((cell, column) => {
        const side = align?.[column]
        text.room = Math.max(CELL_GAP, widths[column]! - CELL_GAP) / PIXEL
        const content = new Paragraph({
          ...directionOf(cell),
          alignment: side ? ALIGNMENTS[side] : undefined,
          children: convertWords(cell, text, isHeader ? { ...letters, bold: true } : letters),
        })
        return new TableCell({ children: [content], shading: isHeader ? { fill: 'F6F8FA' } : undefined })
      })
      return new TableRow({ tableHeader: isHeader || undefined, children })
    }),
  })
  text.room = room
  return converted
}

/**
 * Word finds the widths by itself. LibreOffice takes these, and would break words in columns that are all alike. As in a
 * PDF file, smaller letters keep the words of a wide table whole, where half the size is enough for that.
 */
function measureColumns(
  rows: TableNode['children'],
  { pictures }: Text,
): { widths: number[]; letters: IRunOptions } {
  const texts = rows.map(({ children }) => children.map(readCell))
  const columns = Array.from({ length: Math.max(...texts.map(({ length }) => length)) }, (_, column) => {
    const cells = texts.map((row) => row[column] ?? '')
    const longest = (parts: readonly string[], most: number) =>
      LETTER * Math.min(most, Math.max(...parts.map(countLetters)))
    // No line ends within "12 300,50".
    const words = cells.flatMap((cell) => cell.split(/[^\S\u00A0\u202F]+/))
    const picture = Math.max(...rows.map(({ children }) => measurePictures(children[column], pictures)))
    return {
      word: Math.max(longest(words, LONGEST_WORD), Math.min(picture, LEAST_PICTURE)),
      text: Math.max(longest(cells, LONGEST_TEXT), Math.min(picture, LONGEST_WORD * LETTER)),
    }
  })
  const sum = (values: readonly number[]) => values.reduce((all, value) => all + value, 0)
  const room = TEXT_WIDTH - CELL_GAP * columns.length
  const fit = room / sum(columns.map(({ word }) => word))
  const scale = fit < 1 && fit >= 0.5 ? fit : 1
  const rest = Math.max(0, room - sum(columns.map(({ word }) => word * scale)))
  const texted = sum(columns.map(({ text }) => text)) || 1
  const widths = columns.map(({ word, text }) => CELL_GAP + word * scale + (rest * text) / texted)
  return {
    widths: widths.map((width) => Math.round((width * TEXT_WIDTH) / sum(widths))),
    letters: scale < 1 ? { size: Math.floor(TEXT_SIZE * scale) } : {},
  }
}

/** A Chinese one takes the room of more than one. */
const countLetters = (text: string): number => text.length + 0.6 * (text.match(WIDE_LETTER)?.length ?? 0)

function readCell(cell: Parents): string {
  let text = ''
  forEachNode(cell, (node) => {
    // The commands of a formula are no letters.
    if ('value' in node)
      text += /math/i.test(node.type) ? node.value.replace(/\\[a-z]*|[{}^_]/gi, '') : node.value
  })
  return text
}

/** The width of the widest. */
function measurePictures(cell: Parents | undefined, pictures: Text['pictures']): number {
  let widest = 0
  if (cell)
    forEachNode(cell, (node) => {
      if (node.type !== 'image') return
      const { width = 0 } = pictures.get(node.url) ?? {}
      widest = Math.max(widest, PIXEL * (Number(node.data?.hProperties?.['width']) || width))
    })
  return widest
}

// ---- words ----------------------------------------------------------------------------------------------

const convertWords = (block: Parents, text: Text, style: IRunOptions = {}): ParagraphChild[] =>
  convertInline(block.children as PhrasingContent[], text, {
    ...style,
    rightToLeft: isFromRight(block) || undefined,
  })

/** Words that run against their line, with the signs and numbers between and behind them, and whole pairs of brackets. */
function againstLine(own: string, other: string): RegExp {
  const sign = `(?:(?!${other})[^()])`
  const pair = `\\(${sign}*\\)`
  return new RegExp(`(${own}(?:(?:${sign}|${pair})*(?:${own}|\\p{N}|${pair}))?)`, 'u')
}
const [FROM_RIGHT, FROM_LEFT] = [`[${LETTERS_FROM_RIGHT}]`, `[^\\P{L}${LETTERS_FROM_RIGHT}]`]
const [AGAINST_LEFT, AGAINST_RIGHT] = [againstLine(FROM_RIGHT, FROM_LEFT), againstLine(FROM_LEFT, FROM_RIGHT)]

/** Word lets signs run as their run does: without runs of its own, an Arabic sentence would begin with its full stop. */
function convertText(value: string, style: IRunOptions): TextRun[] {
  const isTurned = style.rightToLeft === true
  const stretches = value.split(isTurned ? AGAINST_RIGHT : AGAINST_LEFT)
  return stretches.flatMap((text, index) => {
    const rightToLeft = isTurned !== (index % 2 === 1) || undefined
    return text ? [new TextRun({ ...style, rightToLeft, text })] : []
  })
}

/** What is no formula stays as it was written. */
function convertFormula(formula: Formula, text: Text, style: IRunOptions = {}): ParagraphChild {
  const written = writeWordFormula(formula.value, isDisplayed(formula), () => ++text.equations)
  if (written) return formula.type === 'math' ? centerFormula(written) : written
  const source = sourceOfFormula(formula).replaceAll('\n', ' ')
  return new TextRun({ ...style, rightToLeft: undefined, text: source })
}

function convertInline(tokens: PhrasingContent[], text: Text, style: IRunOptions): ParagraphChild[] {
  const convert = (children: PhrasingContent[], more: IRunOptions) =>
    convertInline(children, text, { ...style, ...more })
  const link = (address: string | undefined, children: PhrasingContent[]) =>
    address && URL.canParse(address)
      ? [new ExternalHyperlink({ link: address, children: convert(children, LINK) })]
      : convert(children, {})

  return tokens.flatMap((token): ParagraphChild[] => {
    switch (token.type) {
      case 'text':
        return convertText(token.value.replaceAll('\n', ' '), style)
      case 'inlineMath':
        return [convertFormula(token, text, style)]
      case 'inlineCode':
        return [new TextRun({ ...CODE, ...style, rightToLeft: undefined, text: token.value })]
      case 'strong':
        return convert(token.children, { bold: true })
      case 'emphasis':
        return convert(token.children, { italics: true })
      case 'delete':
        return convert(token.children, { strike: true })
      case 'break':
        return [new TextRun({ break: 1 })]
      case 'link':
        return link(token.url, token.children)
      case 'image':
        return [picture(token.url, token.alt ?? '', style, text, Number(token.data?.hProperties?.['width']))]
      case 'footnoteReference':
        return convertNote(token.identifier, text)
      case 'tagged':
        return convert(token.children, LOOKS[token.tag])
      case 'html':
      case 'linkReference':
      case 'imageReference':
        return [] // None is left.
    }
  })
}

/** Word counts its footnotes itself, in the order of the text. */
function convertNote(name: string, text: Text): ParagraphChild[] {
  // In brackets, as on the screen: "J¹" looks like a power, and "¹²" like a single note.
  const write = (words: string) => new TextRun({ text: words, superScript: true })
  const isNew = !text.named.includes(name)
  if (isNew) text.named.push(name)
  if (!isNew || text.isInNote) return [write(`[${text.named.indexOf(name) + 1}]`)]
  const runs: ParagraphChild[] = []
  text.isInNote = true
  // Word has no notes within notes: one that this one names follows it.
  for (let at = text.named.length - 1; at < text.named.length; at += 1) {
    const [first, ...rest] = text.notes.get(text.named[at]!)?.children ?? []
    const words = first?.type === 'paragraph' ? first.children : []
    const head: RootContent = { type: 'paragraph', children: [{ type: 'text', value: ' ' }, ...words] }
    const others = first && first.type !== 'paragraph' ? [first, ...rest] : rest
    // Word takes tables there, too.
    const children = convertBlocks([head, ...others], text, NOTE) as Paragraph[]
    runs.push(write('['), new FootnoteReferenceRun({ children }), write(']'))
  }
  text.isInNote = false
  return runs
}

/** Pictures of this computer come into the document; of all others it names the place. */
function picture(
  address: string,
  name: string,
  style: IRunOptions,
  { pictures, room }: Text,
  wantedWidth?: number,
): ParagraphChild {
  const found = pictures.get(address)
  if (found) {
    const { type, data, width, height } = found
    const scale = Math.min((wantedWidth || width) / width, room / width, MOST_HIGH / height)
    const transformation = { width: Math.round(width * scale), height: Math.round(height * scale) }
    return new ImageRun({ type, data, transformation, altText: { name, title: name, description: name } })
  }
  const isInLink = style.style === LINK.style
  if (isInLink || !/^https?:/i.test(address)) return new TextRun({ ...style, text: name })
  return new ExternalHyperlink({
    link: address,
    children: [new TextRun({ ...style, ...LINK, text: name || address })],
  })
}
