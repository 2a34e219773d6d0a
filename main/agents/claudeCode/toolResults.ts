import { isRecord } from '@shared/utils/isRecord'
import { parseJSONOrText } from '@shared/utils/parseJson'

/** What came of a tool's call, as the program reports it. */
export interface ToolResultBlock {
  id: string
  /** Of the tool, when only the kind of the block tells it. */
  name: string
  content: unknown
  isError: boolean
}

export function toolResultsOf(content: unknown): ToolResultBlock[] {
  if (!Array.isArray(content)) return []
  return content.flatMap((block: unknown) => {
    if (!isRecord(block) || typeof block.type !== 'string' || typeof block.tool_use_id !== 'string') return []
    const kind = /^(?:(\w+)_)?tool_result$/.exec(block.type)
    if (!kind) return []
    const { tool_use_id: id, content } = block
    const name = kind[1] === 'mcp' ? 'mcp_tool' : (kind[1] ?? 'unknown')
    return { id, name, content, isError: block.is_error === true || isFailure(content) }
  })
}

/** Tools of the model's own service fail with a record in place of their results. */
const isFailure = (content: unknown): boolean =>
  isRecord(content) && typeof content.type === 'string' && content.type.endsWith('_error')

/** Texts that hold JSON become values, and several texts one. */
export function normalizeToolResult(content: unknown): unknown {
  if (typeof content === 'string') return parseJSONOrText(content)
  if (Array.isArray(content) && content.length > 0 && content.every(isTextBlock)) {
    return parseJSONOrText(content.map(({ text }) => text).join('\n'))
  }
  return content ?? ''
}

const isTextBlock = (block: unknown): block is { text: string } =>
  isRecord(block) && block.type === 'text' && typeof block.text === 'string'

/** Pictures, sounds and files, in the form in which MCP servers give them. */
export function findMediaContent(content: unknown): unknown[] | undefined {
  if (!Array.isArray(content)) return undefined
  const blocks = content.map(normalizeMcpContentBlock)
  return blocks.some(isMedia) ? blocks : undefined
}

const isMedia = (block: Record<string, unknown>): boolean =>
  block.type === 'image' ||
  block.type === 'audio' ||
  (isRecord(block.resource) && typeof block.resource.blob === 'string')

const MCP_BLOCK: Record<string, string> = { text: 'text', image: 'data', audio: 'data', resource: 'resource' }

function normalizeMcpContentBlock(block: unknown): Record<string, unknown> {
  const text = { type: 'text', text: JSON.stringify(block) ?? '' }
  if (!isRecord(block)) return text
  const field = MCP_BLOCK[String(block.type)]
  if (field && block[field] !== undefined) return block
  const { source } = block
  if (block.type !== 'image' || !isRecord(source) || typeof source.data !== 'string') return text
  const { data, media_type: type } = source
  return { type: 'image', data, mimeType: typeof type === 'string' ? type : 'image/png' }
}
