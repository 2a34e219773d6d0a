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

/** The last part of the keys of their texts. */
const textNames: Readonly<Record<BuiltinMcpServerName, string>> = {
  '@zentri/flomo': 'flomo',
  '@zentri/mcp-auto-install': 'mcp_auto_install',
  '@zentri/memory': 'memory',
  '@zentri/sequential-thinking': 'sequential_thinking',
  '@zentri/brave-search': 'brave_search',
  '@zentri/fetch': 'fetch',
  '@zentri/filesystem': 'filesystem',
  '@zentri/dify-knowledge': 'dify_knowledge',
  '@zentri/python': 'python',
  '@zentri/didi-mcp': 'didi_mcp',
  '@zentri/browser': 'browser',
  '@zentri/nowledge-mem': 'nowledge_mem',
}

const isBuiltin = (serverName: string): serverName is BuiltinMcpServerName =>
  Object.hasOwn(textNames, serverName)

/** Any other server stands for itself. */
export const getBuiltInMcpServerDescriptionLabelKey = (serverName: string): string =>
  isBuiltin(serverName) ? `settings.mcp.builtin.${textNames[serverName]}` : serverName

/** What people call a server: those of our own bear names for programs. */
export const getMcpServerTitleKey = (serverName: string): string | undefined =>
  isBuiltin(serverName) ? `settings.mcp.builtin_name.${textNames[serverName]}` : undefined
