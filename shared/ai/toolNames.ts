/**
 * The names under which models call the tools of MCP servers: `mcp__<server>__<tool>`. Main process and pages build
 * them alike, and stored settings hold them, so a name must come out the same forever.
 */

/** The longest name that model services accept, in UTF-16 code units. */
export const FUNCTION_CALL_TOOL_NAME_MAX_LENGTH = 63
const SERVER_DISAMBIGUATOR_LENGTH = 7

const PREFIX = 'mcp__'
const SEPARATOR = '__'

export function buildFunctionCallToolName(serverName: string | undefined, toolName: string): string {
  const server = toCamelCase(serverName ?? '')
  const name = PREFIX + (server && server + SEPARATOR) + toCamelCase(toolName)
  if (name.length <= FUNCTION_CALL_TOOL_NAME_MAX_LENGTH) return name
  const suffix = `_${hashServerName(serverName)}`
  return truncateToLength(name, FUNCTION_CALL_TOOL_NAME_MAX_LENGTH - suffix.length) + suffix
}

export function parseFunctionCallToolName(
  name: string,
): { serverPart: string; toolPart: string } | undefined {
  if (!name.startsWith(PREFIX)) return undefined
  const rest = name.slice(PREFIX.length)
  const split = rest.lastIndexOf(SEPARATOR)
  const [serverPart, toolPart] = [rest.slice(0, Math.max(split, 0)), rest.slice(split + SEPARATOR.length)]
  return serverPart && toolPart ? { serverPart, toolPart } : undefined
}

export function isFunctionCallToolNameForServer(serverName: string, toolId: string): boolean {
  const core = PREFIX + toCamelCase(serverName)
  if (toolId.startsWith(core + SEPARATOR)) return true
  const suffix = `_${hashServerName(serverName)}`
  if (!toolId.endsWith(suffix)) return false
  const body = toolId.slice(0, -suffix.length)
  return core.startsWith(body) || body.startsWith(core)
}

/** "My Server" and "my_server" both become "myServer". */
export function toCamelCase(text: string): string {
  const camel = text
    .trim()
    .toLowerCase()
    .replace(/[^a-z0-9]+(.)/gs, (_, next: string) => next.toUpperCase())
    .replace(/[^A-Za-z0-9]/g, '')
  return /^\d/.test(camel) ? `_${camel}` : camel
}

export function truncateToLength(text: string, maxLength: number): string {
  return text.length <= maxLength ? text : text.slice(0, maxLength).replace(/_+$/, '')
}

/** Short hash (FNV-1a in base 36) that tells apart servers whose long names are truncated to the same text. */
export function hashServerName(serverName = ''): string {
  let hash = 2166136261
  for (let index = 0; index < serverName.length; index++) {
    hash = Math.imul(hash ^ serverName.charCodeAt(index), 16777619)
  }
  const digits = (hash >>> 0).toString(36)
  return digits.padStart(SERVER_DISAMBIGUATOR_LENGTH, '0').slice(-SERVER_DISAMBIGUATOR_LENGTH)
}

/**
 * Id of a running tool call, under which its progress is reported. Services number their calls anew in every answer, so
 * the message id is part of it.
 */
export const mcpCallId = (messageId: string, toolCallId: string): string => `${messageId}:${toolCallId}`
