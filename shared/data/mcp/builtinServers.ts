import { getLabelKey } from '../labelKeys'

/** The servers that come with the application. Stored records bear these names, so they never change. */
export const BuiltinMcpServerNames = {
  flomo: '@zentri/flomo',
  mcpAutoInstall: '@zentri/mcp-auto-install',
  memory: '@zentri/memory',
  sequentialThinking: '@zentri/sequential-thinking',
  braveSearch: '@zentri/brave-search',
  fetch: '@zentri/fetch',
  filesystem: '@zentri/filesystem',
  difyKnowledge: '@zentri/dify-knowledge',
  python: '@zentri/python',
  didiMcp: '@zentri/didi-mcp',
  browser: '@zentri/browser',
  nowledgeMem: '@zentri/nowledge-mem',
} as const
export type BuiltinMcpServerName = (typeof BuiltinMcpServerNames)[keyof typeof BuiltinMcpServerNames]

const descriptionKeys: Readonly<Record<BuiltinMcpServerName, string>> = {
  '@zentri/flomo': 'settings.mcp.builtin.flomo',
  '@zentri/mcp-auto-install': 'settings.mcp.builtin.mcp_auto_install',
  '@zentri/memory': 'settings.mcp.builtin.memory',
  '@zentri/sequential-thinking': 'settings.mcp.builtin.sequential_thinking',
  '@zentri/brave-search': 'settings.mcp.builtin.brave_search',
  '@zentri/fetch': 'settings.mcp.builtin.fetch',
  '@zentri/filesystem': 'settings.mcp.builtin.filesystem',
  '@zentri/dify-knowledge': 'settings.mcp.builtin.dify_knowledge',
  '@zentri/python': 'settings.mcp.builtin.python',
  '@zentri/didi-mcp': 'settings.mcp.builtin.didi_mcp',
  '@zentri/browser': 'settings.mcp.builtin.browser',
  '@zentri/nowledge-mem': 'settings.mcp.builtin.nowledge_mem',
}

export const getBuiltInMcpServerDescriptionLabelKey = (serverName: string): string =>
  getLabelKey(descriptionKeys, serverName)

/** What people call a server: those of our own bear names for programs. */
export const getMcpServerTitleKey = (serverName: string): string | undefined =>
  Object.hasOwn(descriptionKeys, serverName)
    ? descriptionKeys[serverName as BuiltinMcpServerName].replace('.builtin.', '.builtin_name.')
    : undefined
