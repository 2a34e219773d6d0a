import type { BinaryToolDefinition } from '../preference'

/** Valid names of tools; the name is also the command. */
const TOOL_NAME_RE = /^[a-z0-9][a-z0-9._-]{0,63}$/i
/** Valid mise tool keys and versions. They become arguments of programs, so none may begin like an option. */
export const TOOL_KEY_RE = /^[@A-Za-z0-9][@A-Za-z0-9._:/+~^-]{0,199}$/

/** Helper programs for agents and coding tools that the settings offer to install. */
export const PRESETS_BINARY_TOOLS: readonly Readonly<BinaryToolDefinition>[] = [
  { name: 'rtk', tool: 'rtk' },
  { name: 'gh', tool: 'gh' },
  { name: 'jq', tool: 'jq' },
  { name: 'fd', tool: 'fd' },
  { name: 'node', tool: 'core:node' },
  { name: 'python', tool: 'core:python' },
  { name: 'uv', tool: 'uv' },
]

/** Throws an error that names the first invalid field. */
export function validateBinaryToolDefinition({ name, tool, requestedVersion }: BinaryToolDefinition): void {
  if (!TOOL_NAME_RE.test(name)) throw new Error(`Invalid tool name: ${name}`)
  if (!TOOL_KEY_RE.test(tool)) throw new Error(`Invalid tool key: ${tool}`)
  if (requestedVersion !== undefined && !TOOL_KEY_RE.test(requestedVersion))
    throw new Error(`Invalid tool version: ${requestedVersion}`)
}

const RUNTIMES = ['node', 'python']

/** Removes version and "core:" from a mise tool key: "core:node@22" and "node" are the same tool. */
export function normalizeToolIdentity(tool: string): string {
  const version = tool.indexOf('@', tool.indexOf(':') + 2)
  return (version > 0 ? tool.slice(0, version) : tool).replace(/^core:/, '')
}

/** Whether other tools may need this one to run: Node.js and Python. */
export const isRuntimeDependency = (tool: string): boolean => RUNTIMES.includes(normalizeToolIdentity(tool))
