import { type ListMetadata, type OfficeContentNode, parseOffice } from 'officeparser/slim'

import { htmlToMarkdown } from '../../../core/htmlToMarkdown.ts'
import { drawChart, leaveMediaOut } from './charts.ts'
import { numberChapters } from './chapters.ts'
import { readOldVietnamese } from './oldVietnamese.ts'
import { markNumber, writeNumbers } from './wordNumbers.ts'

type Format = 'pptx' | 'odt' | 'odp' | 'rtf' | 'epub'

/** Presentations, OpenDocument, rich text and books. */
export async function readOffice(bytes: Uint8Array, fileType: Format): Promise<string> {
  const source = fileType === 'rtf' ? { bytes: showNumbers(bytes) } : await leaveMediaOut(bytes)
  const document = await parseOffice(source.bytes, {
    allowRemoteAssets: false,
    extractAttachments: 'hasCharts' in source && source.hasCharts,
    fileType,
  })
  if (fileType === 'odt') await numberChapters(document.content, bytes)
  const { headers = [], footers = [] } = document.auxiliary ?? {}
  document.content = [...readEdge(headers), ...document.content, ...readEdge(footers)]
  if (fileType !== 'rtf') document.content.forEach(number)
  const { value } = await document.to('html', {
    ignoreInternalLinks: true,
    generateIds: false,
    includeImages: 'none',
    onNode: (node) => {
      // Rich text has the lines of an address within its words.
      if (fileType === 'rtf') node.text = node.text?.replaceAll('\n', LINE)
      return drawChart(node, document.attachments)
    },
    htmlConfig: { standalone: false, footnoteBackLinks: false },
  })
  return writeNumbers(nameNotes(htmlToMarkdown(markNotes(toText(readOldVietnamese(value))))))
}

/** "§ 2" and "b)" are what people quote, and a list goes on counting behind a paragraph. */
function number({ type, metadata, children = [] }: OfficeContentNode): void {
  children.forEach(number)
  const { listType, marker, itemIndex = 0 } = (metadata ?? {}) as Partial<ListMetadata>
  const label = marker ?? `${itemIndex + 1}.`
  if (type === 'list' && listType === 'ordered' && label)
    children.unshift({ type: 'text', text: markNumber(label) })
}

/** Rich text has them in words that are only for programs without lists. */
const showNumbers = (bytes: Uint8Array): Uint8Array =>
  Buffer.from(
    Buffer.from(bytes)
      .toString('latin1')
      .replace(/\{\\listtext\b([^{}]*)\}/g, (whole, words: string) => {
        const label = words.replace(/\\(?!u-?\d)[a-z]+-?\d* ?/g, '').trim()
        const hasNumber = /[a-z\d]/i.test(label.replace(/\\u-?\d+|\\'../g, ''))
        return hasNumber ? `{\\uc1${writeSigns(markNumber(label))}}` : whole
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

/** Signs that no font has. */
const [NOTE, TEXT, END, LINE] = ['\uF8F0', '\uF8F1', '\uF8F2', '\uF8F3']

const markNotes = (html: string): string =>
  html
    .replaceAll(LINE, '<br>')
    .replace(/<section class="slide" data-slide-num="(?!1")/g, '<hr>$&')
    .replace(/<div class="slide-note[^>]*>\s*<p[^>]*>/g, '$&<b>Note:</b> ')
    .replace(/<sup data-footnote-ref="([^"]*)"[^]*?<\/sup>/g, `${NOTE}$1${END}`)
    .replace(/(<div[^>]* data-footnote-id="([^"]*)"[^>]*>\s*(?:<p[^>]*>)?)/g, `$1${TEXT}$2${END}`)

function nameNotes(markdown: string): string {
  const names: string[] = []
  const nameOf = (key: string) => (names.includes(key) ? names.indexOf(key) + 1 : names.push(key))
  return markdown.replace(
    new RegExp(`([${NOTE}${TEXT}])([^${END}]*)${END}`, 'g'),
    (_, kind: string, key: string) => `[^${nameOf(key)}]${kind === TEXT ? ': ' : ''}`,
  )
}
