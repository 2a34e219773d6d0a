/** Names of the MCP servers that ship with the application. Stored records contain them, so they never change. */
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

/** Last segment of each server's translation keys: "brave_search" for "@zentri/brave-search". */
const textNames: ReadonlyMap<string, string> = new Map(
  Object.values(BuiltinMcpServerNames).map((name) => [
    name,
    name.slice('@zentri/'.length).replaceAll('-', '_'),
  ]),
)

/** Translation key of a built-in server's description; for other servers the name itself. */
export const getBuiltInMcpServerDescriptionLabelKey = (serverName: string): string =>
  textNames.has(serverName) ? `settings.mcp.builtin.${textNames.get(serverName)}` : serverName

/** Translation key of a built-in server's display name; other servers are shown by their own name. */
export const getMcpServerTitleKey = (serverName: string): string | undefined =>
  textNames.has(serverName) ? `settings.mcp.builtin_name.${textNames.get(serverName)}` : undefined
