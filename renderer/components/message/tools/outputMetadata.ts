import { isRecord } from '@shared/utils/isRecord'

import { isHeavySvgAddress } from '@renderer/services/images/heavyDrawings'

/** By whom a tool is run: the application, a model's provider or an agent's program, an MCP server. */
export type ToolType = 'builtin' | 'provider' | 'mcp'

/** What the application notes of a tool, in the metadata of its call or around its output. */
export interface ToolMetadata {
  type?: ToolType
  name?: string
  description?: string
  serverId?: string
  serverName?: string
}

const TOOL_TYPES: readonly unknown[] = ['builtin', 'provider', 'mcp'] satisfies ToolType[]
const TEXTS = ['name', 'description', 'serverId', 'serverName'] as const

/** Only what has the right kind; nothing for what is no record. */
export function readToolMetadata(value: unknown): ToolMetadata | undefined {
  if (!isRecord(value)) return undefined
  const metadata: ToolMetadata = {}
  for (const field of TEXTS) if (typeof value[field] === 'string') metadata[field] = value[field]
  if (TOOL_TYPES.includes(value['type'])) metadata.type = value['type'] as ToolType
  return metadata
}

/**
 * What a tool answered, and what the application has wrapped around it. Many tools answer with fields called "content" or
 * "metadata" too, so it is ours only when it says what kind of tool it was.
 */
export function extractOutputMetadata(output: unknown): { response: unknown; metadata?: ToolMetadata } {
  if (!isRecord(output)) return { response: output }
  const metadata = readToolMetadata(output['metadata'])
  if (!metadata?.type) return { response: markFailure(output) }
  const isWhole = !('content' in output) || (metadata.type === 'mcp' && isMcpContent(output['content']))
  return { response: isWhole ? output : markFailure(output['content']), metadata }
}

/**
 * A search that could not be made is an answer to the model: `{ error }`, and nothing else but whether it may try again. To
 * people it has failed.
 */
function markFailure(output: unknown): unknown {
  const isFailure =
    isRecord(output) &&
    typeof output['error'] === 'string' &&
    (typeof output['retryable'] === 'boolean' || Object.keys(output).length === 1)
  return isFailure ? toErrorResult(output['error'] as string) : output
}

// ---- results of MCP servers -------------------------------------------------------------------------------

export interface McpContentItem {
  type: string
  text?: string
  /** In Base64. */
  data?: string
  mimeType?: string
  resource?: { uri?: string }
}

interface McpToolResult {
  content: McpContentItem[]
  isError?: boolean
}

const MCP_CONTENT_TYPES: readonly unknown[] = ['text', 'image', 'audio', 'resource', 'resource_link']

export const isMcpContent = (content: unknown): content is McpContentItem[] =>
  Array.isArray(content) && content.every((item) => isRecord(item) && isMcpContentItem(item))

function isMcpContentItem({ type, text, data, resource }: Record<string, unknown>): boolean {
  if (type === 'text') return typeof text === 'string'
  if (type === 'image' || type === 'audio') return typeof data === 'string'
  return MCP_CONTENT_TYPES.includes(type) && (type !== 'resource' || isRecord(resource))
}

export const isMcpToolResult = (value: unknown): value is McpToolResult =>
  isRecord(value) && isMcpContent(value['content'])

const toDataUrl = ({ data, mimeType }: McpContentItem): string =>
  `data:${mimeType || 'image/png'};base64,${data}`

/** The pictures of a result, as addresses that a page can show. */
export const getMcpImages = ({ content }: McpToolResult): string[] =>
  content
    .filter(({ type, data }) => type === 'image' && data)
    .map(toDataUrl)
    .filter((address) => !isHeavySvgAddress(address))

/** How a failed call stands in the place of its answer, so that every view shows it like one. */
export const toErrorResult = (text: string): McpToolResult => ({
  content: [{ type: 'text', text }],
  isError: true,
})

export const isErrorResult = (response: unknown): boolean =>
  isRecord(response) && response['isError'] === true
