import type { Code, Html, Root, RootContent } from 'mdast'
import { fromMarkdown } from 'mdast-util-from-markdown'
import type { VFile } from 'vfile'

import { PassageReader } from '../tree/PassageReader'
import { limitMarks } from '@shared/markdown/limitMarks'
import { replaceRanges, type TextRange } from '@shared/markdown/ranges'

const HTML_LANGUAGE_REGEX = /^(?:html|htm|xhtml)$/i
const HTML_DOCUMENT_START_REGEX = /^\s*<html[\s>]/i
const HTML_DOCUMENT_END_REGEX = /<\/html\s*>\s*$/i
/** Comments, processing instructions and the document type, as they stand before a document. */
const LEADING_METADATA = /^(?:\s*(?:<!--[^]*?-->|<\?[^]*?\?>|<!doctype[^>]*>))+/i
const DOCUMENT_BOUNDARY = /^\s*<\/?(?:html|head|body)(?:\s[^>]*)?>\s*$/i
/** Elements that make a piece of HTML something to look at rather than a detail of the text around it. */
const ARTIFACT =
  /^\s*<(?:div|section|article|main|header|footer|nav|form|table|canvas|style|script|iframe)[\s>]/i
/** A quick test: most texts hold nothing of the kind and need not be read for it. */
const MAY_HOLD_HTML = /^ {0,3}(?:<[a-z!?]|(?:`{3,}|~{3,})[ \t]*x?html?\b)/im

const isHtml = (node: RootContent | undefined): node is Html => node?.type === 'html'

const stripLeadingHtmlMetadata = (html: string): string => html.replace(LEADING_METADATA, '')
const isHtmlMetadataOnly = (html: string): boolean => stripLeadingHtmlMetadata(html).trim() === ''
const isHtmlDocumentBoundary = (html: string): boolean => DOCUMENT_BOUNDARY.test(html)
const isHtmlArtifact = (html: string): boolean => ARTIFACT.test(stripLeadingHtmlMetadata(html))

const findHtmlRanges = (source: string): TextRange[] => collectProtectedHtmlRanges(fromMarkdown(source))

/** Finds the same in a text that grows, without reading all of it each time. */
export function createHtmlRangeFinder(): typeof findHtmlRanges {
  const reader = new PassageReader([])
  return (markdown) => {
    let position = 0
    return reader.read(markdown).flatMap(({ source, tree }) => {
      const offset = position
      position += source.length
      return collectProtectedHtmlRanges(tree).map(([start, end]) => [offset + start, offset + end] as const)
    })
  }
}

/** Changes a Markdown text and leaves the HTML documents and blocks in it as they are, byte for byte. */
export function transformMarkdownOutsideHtmlArtifacts(
  source: string,
  transform: (text: string) => string,
  findRanges = findHtmlRanges,
): string {
  // The places are those of the stored text, which nobody has rid of its loops.
  const isReadable = MAY_HOLD_HTML.test(source) && limitMarks(source) === source
  const ranges = isReadable ? findRanges(source) : []
  if (ranges.length === 0) return transform(source)

  let prefix = 'ZSHTML'
  while (source.includes(prefix)) prefix = `_${prefix}`
  const masked = replaceRanges(source, ranges, (_, index) => `${prefix}${index}__`)
  return transform(masked).replace(new RegExp(`${prefix}(\\d+)__`, 'g'), (_, index: string) =>
    source.slice(...ranges[Number(index)]!),
  )
}

/** The HTML at the top level of a text that is shown by itself: documents, blocks, and code that is HTML. */
function collectProtectedHtmlRanges({ children }: Root): TextRange[] {
  const ranges: TextRange[] = []
  for (let index = 0; index < children.length; index += 1) {
    const node = children[index]!
    const end = findHtmlDocumentEnd(children, index)
    const isProtected =
      end !== undefined ||
      (node.type === 'code' && HTML_LANGUAGE_REGEX.test(node.lang ?? '')) ||
      (isHtml(node) && isHtmlArtifact(node.value) && !isHtmlDocumentBoundary(node.value))
    const range = isProtected && getSourceRange(node, children[end ?? index]!)
    if (range) ranges.push(range)
    index = end ?? index
  }
  return ranges
}

/** The last node of the HTML document that begins here, if one does. */
function findHtmlDocumentEnd(nodes: readonly RootContent[], start: number): number | undefined {
  let index = start
  for (let node = nodes[index]; isHtml(node) && isHtmlMetadataOnly(node.value); node = nodes[index])
    index += 1
  const first = nodes[index]
  if (!isHtml(first) || !HTML_DOCUMENT_START_REGEX.test(stripLeadingHtmlMetadata(first.value)))
    return undefined
  const end = nodes.findIndex(
    (node, at) => at >= index && isHtml(node) && HTML_DOCUMENT_END_REGEX.test(node.value),
  )
  return end < 0 ? undefined : end
}

function getSourceRange(first: RootContent, last: RootContent): TextRange | undefined {
  const start = first.position?.start.offset
  const end = last.position?.end.offset
  return start === undefined || end === undefined ? undefined : [start, end]
}

/** An HTML document as code with its exact text, so that it is shown as one block. */
function createHtmlDocumentCodeNode(nodes: readonly RootContent[], source: string): Code | undefined {
  const [first, last] = [nodes[0], nodes.at(-1)]
  const range = first && last && getSourceRange(first, last)
  if (!range) return undefined
  const position = { start: first.position!.start, end: last.position!.end }
  return { type: 'code', lang: 'html', value: source.slice(...range), position }
}

function remarkHtmlDocuments() {
  return ({ children }: Root, file: VFile) => {
    for (let index = 0; index < children.length; index += 1) {
      const end = findHtmlDocumentEnd(children, index)
      if (end === undefined) continue
      const code = createHtmlDocumentCodeNode(children.slice(index, end + 1), String(file))
      if (code) children.splice(index, end + 1 - index, code)
    }
  }
}

export const HTML_ARTIFACT_REMARK_PLUGINS = [remarkHtmlDocuments]
