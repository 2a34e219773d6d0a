import { isWebAddress } from '@shared/utils/externalUrl'
import { isRecord } from '@shared/utils/isRecord'

import type { List, Nodes, PhrasingContent, RootContent, Table } from 'mdast'

import { sourceOfFormula } from '@shared/markdown/formulas'
import { readMarkdown } from '@shared/markdown/readMarkdown'
import { withPlainWords } from '@shared/markdown/withoutHtml'

/** In the form of the service: what the block holds stands under the name of its type. */
export type NotionBlock = { type: string } & Record<string, unknown>

/** A stretch of text that looks the same. */
interface Run {
  text: string
  isBold?: boolean
  isItalic?: boolean
  isStruck?: boolean
  isCode?: boolean
  url?: string
}

/** The service takes no more in one piece, and so many pieces. */
const LONGEST_RUN = 2000
const MOST_RUNS = 100
const MOST_ROWS = 100

export const toNotionBlocks = (markdown: string): NotionBlock[] =>
  withPlainWords(readMarkdown(markdown)).children.flatMap(toBlocks)

export function textBlock(
  type: string,
  runs: readonly Run[],
  children: readonly NotionBlock[] = [],
): NotionBlock {
  const content = { rich_text: toRichText(runs), ...(children.length > 0 && { children }) }
  return { object: 'block', type, [type]: content }
}

/** The same with pictures and links as text, for where the service dislikes an address. It names none. */
export function writeOutAddresses<Value>(value: Value): Value | object {
  if (Array.isArray(value)) return value.map(writeOutAddresses)
  if (!isRecord(value)) return value
  const { image, text } = value as { image?: { external: { url: string } }; text?: WireText }
  if (image) return textBlock('paragraph', [{ text: image.external.url }])
  if (!text?.link)
    return Object.fromEntries(Object.entries(value).map(([name, part]) => [name, writeOutAddresses(part)]))
  const { content, link } = text
  const whole = `${content} (${link.url})`
  const isLost = content !== link.url && whole.length <= LONGEST_RUN
  return { ...value, text: { content: isLost ? whole : content } }
}

interface WireText {
  content: string
  link?: { url: string }
}

function toBlocks(node: RootContent): NotionBlock[] {
  switch (node.type) {
    case 'heading':
      return [textBlock(`heading_${Math.min(node.depth, 3)}`, toRuns(node.children))]
    case 'paragraph':
      return [...splitParagraph(node.children)]
    case 'blockquote':
      return [textBlock('quote', ...splitFirstParagraph(node.children))]
    case 'list':
      return toListItems(node)
    case 'code': {
      const { code } = textBlock('code', [{ text: node.value }]) as { code?: object }
      return [{ object: 'block', type: 'code', code: { ...code, language: toLanguage(node.lang) } }]
    }
    case 'thematicBreak':
      return [{ object: 'block', type: 'divider', divider: {} }]
    case 'table':
      return toTables(node)
    default: {
      const text = textOf(node)
      return text ? [textBlock('paragraph', [{ text }])] : []
    }
  }
}

/** Pictures are blocks of their own there; the service fetches them, so they must lie on the web. */
function* splitParagraph(children: readonly PhrasingContent[]): Generator<NotionBlock> {
  let text: PhrasingContent[] = []
  for (const child of children) {
    if (child.type !== 'image' || !isWebAddress(child.url)) {
      text.push(child)
      continue
    }
    if (text.length > 0) yield textBlock('paragraph', toRuns(text))
    text = []
    yield { object: 'block', type: 'image', image: { type: 'external', external: { url: child.url } } }
  }
  if (text.length > 0) yield textBlock('paragraph', toRuns(text))
}

/** What stands in the block itself, and what below it. */
function splitFirstParagraph(parts: readonly RootContent[]): [runs: Run[], below: NotionBlock[]] {
  const [first, ...rest] = parts
  if (first?.type !== 'paragraph') return [[], parts.flatMap(toBlocks)]
  return [toRuns(first.children), rest.flatMap(toBlocks)]
}

function toListItems({ ordered, children }: List): NotionBlock[] {
  return children.map(({ checked, children: parts }) => {
    const [runs, below] = splitFirstParagraph(parts)
    if (typeof checked !== 'boolean') {
      return textBlock(ordered ? 'numbered_list_item' : 'bulleted_list_item', runs, below)
    }
    const block = textBlock('to_do', runs, below)
    return { ...block, to_do: { ...(block['to_do'] as object), checked } }
  })
}

function toTables({ children: rows }: Table): NotionBlock[] {
  const width = Math.max(...rows.map((row) => row.children.length))
  const cells = rows.map(({ children }) => ({
    object: 'block',
    type: 'table_row',
    table_row: {
      cells: Array.from({ length: width }, (_, column) =>
        toRichText(toRuns(children[column]?.children ?? [])),
      ),
    },
  }))
  const tables: NotionBlock[] = []
  for (let done = 0; done < cells.length; done += MOST_ROWS) {
    const children = cells.slice(done, done + MOST_ROWS)
    const table = { table_width: width, has_column_header: done === 0, has_row_header: false, children }
    tables.push({ object: 'block', type: 'table', table })
  }
  return tables
}

const textOf = (node: Nodes): string => {
  if (node.type === 'math' || node.type === 'inlineMath') return sourceOfFormula(node)
  if ('children' in node) return node.children.map(textOf).join('')
  return 'value' in node ? node.value : 'alt' in node ? (node.alt ?? '') : ''
}

// ---- text -------------------------------------------------------------------------------------------------

function toRuns(children: readonly PhrasingContent[], look: Omit<Run, 'text'> = {}): Run[] {
  return children.flatMap((child): Run[] => {
    switch (child.type) {
      case 'strong':
        return toRuns(child.children, { ...look, isBold: true })
      case 'emphasis':
        return toRuns(child.children, { ...look, isItalic: true })
      case 'delete':
        return toRuns(child.children, { ...look, isStruck: true })
      case 'link':
        return toRuns(child.children, isWebAddress(child.url) ? { ...look, url: child.url } : look)
      case 'inlineCode':
        return [{ ...look, text: child.value, isCode: true }]
      case 'break':
        return [{ ...look, text: '\n' }]
      default:
        return [{ ...look, text: textOf(child) }]
    }
  })
}

function toRichText(runs: readonly Run[]): object[] {
  const pieces = runs.flatMap(({ text, ...look }) => {
    const parts: Run[] = []
    for (let start = 0; start < text.length; start += LONGEST_RUN) {
      parts.push({ ...look, text: text.slice(start, start + LONGEST_RUN) })
    }
    return parts
  })
  return pieces.slice(0, MOST_RUNS).map(({ text, url, isBold, isItalic, isStruck, isCode }) => ({
    type: 'text',
    text: { content: text, ...(url && { link: { url } }) },
    annotations: {
      bold: isBold ?? false,
      italic: isItalic ?? false,
      strikethrough: isStruck ?? false,
      code: isCode ?? false,
    },
  }))
}

/** The service refuses a block of a language that it doesn't know. */
const LANGUAGES = new Set(
  (
    'abap,agda,arduino,ascii art,assembly,bash,basic,bnf,c,c#,c++,clojure,coffeescript,coq,css,dart,dhall,diff,' +
    'docker,ebnf,elixir,elm,erlang,f#,flow,fortran,gherkin,glsl,go,graphql,groovy,haskell,html,idris,java,' +
    'javascript,json,julia,kotlin,latex,less,lisp,livescript,llvm ir,lua,makefile,markdown,markup,matlab,' +
    'mathematica,mermaid,nix,objective-c,ocaml,pascal,perl,php,plain text,powershell,prolog,protobuf,purescript,' +
    'python,r,racket,reason,ruby,rust,sass,scala,scheme,scss,shell,solidity,sql,swift,toml,typescript,vb.net,' +
    'verilog,vhdl,visual basic,webassembly,xml,yaml'
  ).split(','),
)
const OTHER_NAMES: Record<string, string> = {
  cpp: 'c++',
  cs: 'c#',
  csharp: 'c#',
  dockerfile: 'docker',
  js: 'javascript',
  jsx: 'javascript',
  md: 'markdown',
  ps1: 'powershell',
  py: 'python',
  rb: 'ruby',
  rs: 'rust',
  sh: 'shell',
  ts: 'typescript',
  tsx: 'typescript',
  yml: 'yaml',
  zsh: 'shell',
}

function toLanguage(name: string | null | undefined): string {
  const wished = name?.toLowerCase() ?? ''
  const known = OTHER_NAMES[wished] ?? wished
  return LANGUAGES.has(known) ? known : 'plain text'
}
