import JSZip from 'jszip'
import { type CodeMetadata, type ListMetadata, type OfficeContentNode, parseOffice } from 'officeparser'

import { htmlToMarkdown } from '../../../core/htmlToMarkdown.ts'
import { drawChart, leaveMediaOut } from './charts.ts'
import { numberChapters } from './chapters.ts'
import { type HeadingLevels, NO_WIDTH, prepareWord, writeHanNumbers } from './prepareWord.ts'

type Format = 'docx' | 'pptx' | 'odt' | 'odp' | 'rtf' | 'epub'

/** Word documents, presentations, OpenDocument, rich text and books. */
export async function readOffice(bytes: Uint8Array, fileType: Format): Promise<string> {
  const archive = fileType === 'rtf' ? undefined : await JSZip.loadAsync(bytes)
  const headings = archive && fileType === 'docx' ? await prepareWord(archive) : undefined
  const hasCharts = archive !== undefined && leaveMediaOut(archive)
  let source = archive ? bytes : showNumbers(bytes)
  if (archive && (headings || hasCharts)) source = await archive.generateAsync({ type: 'uint8array' })
  const document = await parseOffice(source, {
    allowRemoteAssets: false,
    extractAttachments: hasCharts,
    fileType,
  })
  if (archive && fileType === 'odt') await numberChapters(document.content, archive)
  const { headers = [], footers = [] } = document.auxiliary ?? {}
  document.content = [...readEdge(headers), ...document.content, ...readEdge(footers)]
  if (archive) for (const node of document.content) number(node, headings)
  const formulas: string[] = []
  for (const node of document.content) takeFormulas(node, formulas)
  const { value } = await document.to('html', {
    ignoreInternalLinks: true,
    generateIds: false,
    includeImages: 'none',
    onNode: (node) => {
      // Programs in a document mean something else without their indents.
      node.text = node.text?.replace(/^(?:\t| {2})[ \t]*/, (blanks) => BLANK.repeat(blanks.length))
      // Rich text has the lines of an address within its words.
      if (!archive) node.text = node.text?.replaceAll('\n', LINE)
      return drawChart(node, document.attachments)
    },
    htmlConfig: { standalone: false, footnoteBackLinks: false },
  })
  return writeNumbers(nameNotes(htmlToMarkdown(markNotes(toText(value)))))
    .replaceAll(BLANK, ' ')
    .replace(new RegExp(`${FORMULA}(\\d+)${END}`, 'g'), (_, at: string) => formulas[Number(at)] ?? '')
}

/** They come back last of all, since Markdown escapes what TeX is made of. A bar would end the cell of a table. */
function takeFormulas(node: OfficeContentNode, formulas: string[]): void {
  const { math } = (node.metadata ?? {}) as CodeMetadata
  for (const child of node.children ?? []) takeFormulas(child, formulas)
  if (!math) return
  const dollars = math === 'block' ? '$$' : '$'
  const tex = (node.text ?? '').replaceAll(NO_WIDTH, '').replaceAll('|', String.raw`\vert `)
  const at = formulas.push(dollars + tex.trim() + dollars) - 1
  Object.assign(node, { type: 'text', text: `${FORMULA}${at}${END}`, metadata: undefined })
}

/** "§ 2" and "b)" are what people quote, and a list goes on counting behind a paragraph. */
function number(node: OfficeContentNode, headings?: HeadingLevels): void {
  const { type, metadata, children = [] } = node
  for (const child of children) number(child, headings)
  const { listType, marker, itemIndex = 0, style = '' } = (metadata ?? {}) as Partial<ListMetadata>
  const level = type === 'text' ? undefined : headings?.get(style)
  const label = writeHanNumbers(marker ?? `${itemIndex + 1}.`)
  if (type === 'list' && listType === 'ordered' && label)
    children.unshift({ type: 'text', text: level ? `${label} ` : NUMBER + label + END })
  if (level) Object.assign(node, { type: 'heading', metadata: { level } })
}

/** Rich text has them in words that are only for programs without lists. */
const showNumbers = (bytes: Uint8Array): Uint8Array =>
  Buffer.from(
    Buffer.from(bytes)
      .toString('latin1')
      .replace(/\{\\listtext\b([^{}]*)\}/g, (whole, words: string) => {
        const label = words.replace(/\\(?!u-?\d)[a-z]+-?\d* ?/g, '').trim()
        const hasNumber = /[a-z\d]/i.test(label.replace(/\\u-?\d+|\\'../g, ''))
        return hasNumber ? `{\\uc1${writeSigns(NUMBER + label + END)}}` : whole
      }),
    'latin1',
  )

/** As rich text writes letters that are none of its own. */
const writeSigns = (text: string) =>
  text.replace(/[\uE000-\uF8FF]/g, (sign) => `\\u${sign.charCodeAt(0) - 65_536}?`)

const toText = (value: string | Uint8Array) =>
  typeof value === 'string' ? value : new TextDecoder().decode(value)

/** Who wrote a letter often stands in the margins of its pages alone. The first one and the others may say the same. */
function readEdge(parts: readonly OfficeContentNode[]): OfficeContentNode[] {
  const known = new Set<string | undefined>()
  return parts
    .flatMap(({ children = [] }) => children)
    .filter((node) => !isNumberOfPage(node) && !known.has(node.text) && known.add(node.text))
}

const isNumberOfPage = ({ metadata, children = [] }: OfficeContentNode): boolean =>
  (metadata as { field?: string } | undefined)?.field === 'page' || children.some(isNumberOfPage)

/** Characters that no font has. */
const [NOTE, TEXT, END, LINE] = ['\uF8F0', '\uF8F1', '\uF8F2', '\uF8F3']
const [NUMBER, FORMULA, BLANK] = ['\uF8F4', '\uF8F5', '\uF8F6']

const markNotes = (html: string): string =>
  html
    .replaceAll(LINE, '<br>')
    .replace(/<p class="empty-paragraph"[^>]*><br><\/p>/g, '')
    .replace(/<section class="slide" data-slide-num="(?!1")/g, '<hr>$&')
    .replace(/<div class="slide-note[^>]*>\s*<p[^>]*>/g, '$&<b>Note:</b> ')
    .replace(/<sup data-footnote-ref="([^"]*)"[^]*?<\/sup>/g, `${NOTE}$1${END}`)
    .replace(/(<div[^>]* data-footnote-id="([^"]*)"[^>]*>\s*(?:<p[^>]*>)?)\s*/g, `$1${TEXT}$2${END}`)

function nameNotes(markdown: string): string {
  const names: string[] = []
  const nameOf = (key: string) => (names.includes(key) ? names.indexOf(key) + 1 : names.push(key))
  return (
    markdown
      // In our own files brackets stand around them.
      .replace(new RegExp(String.raw`\\\[(${NOTE}[^${END}]*${END})\\\]`, 'g'), '$1')
      .replace(
        new RegExp(`([${NOTE}${TEXT}])([^${END}]*)${END}`, 'g'),
        (_, kind: string, key: string) => `[^${nameOf(key)}]${kind === TEXT ? ': ' : ''}`,
      )
  )
}

/** In Markdown the number of a list may be any, but always has a dot. Others are words of an item. */
const writeNumbers = (markdown: string): string =>
  markdown
    .replace(
      new RegExp(String.raw`\d+\.( +)${NUMBER}([^${END}]*)${END}`, 'g'),
      (_, gap: string, label: string) => (/^\d+\.$/.test(label) ? label + gap : `-   ${label} `),
    )
    .replace(new RegExp(`${NUMBER}([^${END}]*)${END}`, 'g'), '$1 ')
