import type { BinaryToolDefinition } from '../preference'

/** The name of a tool, which is also its command. */
const TOOL_NAME_RE = /^[a-z0-9][a-z0-9._-]{0,63}$/i
/** What mise installs, and versions. They become arguments of programs, so none begins like an option. */
export const TOOL_KEY_RE = /^[@A-Za-z0-9][@A-Za-z0-9._:/+~^-]{0,199}$/

/** Helpers for agents and for the coding tools, offered in the settings. */
export const PRESETS_BINARY_TOOLS: readonly Readonly<BinaryToolDefinition>[] = [
  { name: 'rtk', tool: 'rtk' },
  { name: 'gh', tool: 'gh' },
  { name: 'jq', tool: 'jq' },
  { name: 'fd', tool: 'fd' },
  { name: 'node', tool: 'core:node' },
  { name: 'python', tool: 'core:python' },
  { name: 'uv', tool: 'uv' },
]

/** Throws what is wrong with it. */
export function validateBinaryToolDefinition({ name, tool, requestedVersion }: BinaryToolDefinition): void {
  if (!TOOL_NAME_RE.test(name)) throw new Error(`Invalid tool name: ${name}`)
  if (!TOOL_KEY_RE.test(tool)) throw new Error(`Invalid tool key: ${tool}`)
  if (requestedVersion !== undefined && !TOOL_KEY_RE.test(requestedVersion))
    throw new Error(`Invalid tool version: ${requestedVersion}`)
}

const RUNTIMES = ['node', 'python']

/** "core:node@22" and "node" name one thing. */
export function normalizeToolIdentity(tool: string): string {
  const version = tool.indexOf('@', tool.indexOf(':') + 2)
  return (version > 0 ? tool.slice(0, version) : tool).replace(/^core:/, '')
}

/** Other tools may need it: Node.js, Python. */
export const isRuntimeDependency = (tool: string): boolean => RUNTIMES.includes(normalizeToolIdentity(tool))
