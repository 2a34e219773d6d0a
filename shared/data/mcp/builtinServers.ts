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

/** The last part of the keys of their texts: "brave_search" for "@zentri/brave-search". */
const textNames: ReadonlyMap<string, string> = new Map(
  Object.values(BuiltinMcpServerNames).map((name) => [
    name,
    name.slice('@zentri/'.length).replaceAll('-', '_'),
  ]),
)

/** Any other server stands for itself. */
export const getBuiltInMcpServerDescriptionLabelKey = (serverName: string): string =>
  textNames.has(serverName) ? `settings.mcp.builtin.${textNames.get(serverName)}` : serverName

/** What people call a server: those of our own bear names for programs. */
export const getMcpServerTitleKey = (serverName: string): string | undefined =>
  textNames.has(serverName) ? `settings.mcp.builtin_name.${textNames.get(serverName)}` : undefined
