import { isRecord } from '@shared/utils/isRecord'
import { parseJSON } from '@shared/utils/parseJson'

import { getMcpImages, isMcpToolResult, type McpContentItem } from './outputMetadata'

interface PreviewContent {
  text: string
  /** As addresses that a page can show. */
  images: string[]
}

/** What a person can read of any answer. */
export function extractPreviewContent(response: unknown): PreviewContent {
  if (response === undefined || response === null) return { text: '', images: [] }
  if (!isMcpToolResult(response)) return { text: JSON.stringify(response, null, 2), images: [] }
  const text = response.content.flatMap((item) => readItem(item) || []).join('\n\n')
  return { text, images: getMcpImages(response) }
}

function readItem({ type, text, resource }: McpContentItem): string | undefined {
  if (type === 'resource') return `[Resource: ${resource?.uri ?? 'unknown'}]`
  return text && typeof parseJSON(text) === 'object' ? indentJson(text) : text
}

/** Indents a JSON text as it is written, for reading its values would change long numbers. */
function indentJson(text: string): string {
  const tokens = text.match(/"(?:\\.|[^"\\])*"|[[\]{},:]|[^\s"[\]{},:]+/g) ?? []
  let depth = 0
  return tokens
    .map((token, index) => {
      const isOpening = /^[[{]$/.test(token)
      const isClosing = /^[\]}]$/.test(token)
      if (isClosing) depth -= 1
      const line = `\n${'  '.repeat(depth)}`
      if (isOpening) depth += 1
      if (isClosing) return /^[[{]$/.test(tokens[index - 1]!) ? token : line + token
      if (isOpening) return /^[\]}]$/.test(tokens[index + 1]!) ? token : `${token}${line}  `
      if (token === ',') return `,${line}`
      return token === ':' ? ': ' : token
    })
    .join('')
}

const MAX_ARG_ARRAY_ITEMS = 5
const MAX_ARG_OBJECT_KEYS = 5
const MAX_ARG_TEXT = 200

const truncateArgText = (text: string): string =>
  text.length > MAX_ARG_TEXT ? `${text.slice(0, MAX_ARG_TEXT)}…` : text

/** An argument on one line, with the first of its members. */
export function formatArgPreviewValue(value: unknown, depth = 0): string {
  if (Array.isArray(value)) {
    if (depth >= 2) return `[${value.length} items]`
    return `[${listFirst(value, MAX_ARG_ARRAY_ITEMS, 'items', (item) => formatArgPreviewValue(item, depth + 1))}]`
  }
  if (isRecord(value)) {
    if (depth >= 2) return '{...}'
    return `{${listFirst(
      Object.entries(value),
      MAX_ARG_OBJECT_KEYS,
      'keys',
      ([key, member]) => `${JSON.stringify(key)}: ${formatArgPreviewValue(member, depth + 1)}`,
    )}}`
  }
  return truncateArgText(typeof value === 'string' ? value : (JSON.stringify(value) ?? ''))
}

function listFirst<Item>(
  items: readonly Item[],
  count: number,
  name: string,
  write: (item: Item) => string,
): string {
  const rest = items.length - count
  return [...items.slice(0, count).map(write), ...(rest > 0 ? [`... ${rest} more ${name}`] : [])].join(', ')
}
