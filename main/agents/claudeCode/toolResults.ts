import { isRecord } from '@shared/utils/isRecord'

/** What came of a tool's call, as the program reports it. */
export interface ToolResultBlock {
  id: string
  /** Of the tool, when only the kind of the block tells it. */
  name: string
  content: unknown
  isError: boolean
}

const RESULT = /^(?:(\w+)_)?tool_result$/

export function toolResultsOf(content: unknown): ToolResultBlock[] {
  if (!Array.isArray(content)) return []
  return content.flatMap((block: unknown) => {
    if (!isRecord(block) || typeof block.type !== 'string' || typeof block.tool_use_id !== 'string') return []
    const kind = RESULT.exec(block.type)
    if (!kind) return []
    const { tool_use_id: id, content } = block
    return { id, name: nameOf(kind[1]), content, isError: block.is_error === true || isFailure(content) }
  })
}

const nameOf = (kind = ''): string => (kind === 'mcp' ? 'mcp_tool' : kind || 'unknown')

/** Tools of the model's own service fail with a record in place of their results. */
const isFailure = (content: unknown): boolean =>
  isRecord(content) && typeof content.type === 'string' && content.type.endsWith('_error')

/** Texts that hold JSON become values, and several texts one. */
export function normalizeToolResult(content: unknown): unknown {
  if (typeof content === 'string') return parseOrKeep(content)
  if (Array.isArray(content) && content.length > 0 && content.every(isTextBlock)) {
    return parseOrKeep(content.map(({ text }) => text).join('\n'))
  }
  return content ?? ''
}

const isTextBlock = (block: unknown): block is { text: string } =>
  isRecord(block) && block.type === 'text' && typeof block.text === 'string'

function parseOrKeep(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return text // Plain text, as most tools answer.
  }
}
