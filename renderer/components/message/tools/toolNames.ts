import { parseFunctionCallToolName } from '@shared/ai/toolNames'
import { isRecord } from '@shared/utils/isRecord'

/** The tools that the program behind agents brings along, by the names that it gives them. */
export const AgentToolsType = {
  Skill: 'Skill',
  Agent: 'Agent',
  Read: 'Read',
  Task: 'Task',
  TaskOutput: 'TaskOutput',
  TaskStop: 'TaskStop',
  Bash: 'Bash',
  PowerShell: 'PowerShell',
  Search: 'Search',
  Glob: 'Glob',
  TodoWrite: 'TodoWrite',
  WebSearch: 'WebSearch',
  Grep: 'Grep',
  Write: 'Write',
  WebFetch: 'WebFetch',
  Edit: 'Edit',
  MultiEdit: 'MultiEdit',
  BashOutput: 'BashOutput',
  NotebookEdit: 'NotebookEdit',
  ExitPlanMode: 'ExitPlanMode',
  AskUserQuestion: 'AskUserQuestion',
  ToolSearch: 'ToolSearch',
  ListMcpResources: 'ListMcpResources',
  ReadMcpResource: 'ReadMcpResource',
  TaskCreate: 'TaskCreate',
  TaskGet: 'TaskGet',
  TaskUpdate: 'TaskUpdate',
  TaskList: 'TaskList',
  SendMessage: 'SendMessage',
  TeamCreate: 'TeamCreate',
  TeamDelete: 'TeamDelete',
  EnterWorktree: 'EnterWorktree',
  ExitWorktree: 'ExitWorktree',
  Workflow: 'Workflow',
} as const
export type AgentToolsType = keyof typeof AgentToolsType

export const isValidAgentToolsType = (name: string): name is AgentToolsType =>
  Object.hasOwn(AgentToolsType, name)

const isOneOf =
  (...names: string[]) =>
  (name: string): boolean =>
    names.includes(name)

/** They find and call the tools for which a request had no room. */
export const isMetaToolName = isOneOf('tool_search', 'tool_inspect', 'tool_invoke', 'tool_exec')

export const isAskUserQuestionToolName = isOneOf('AskUserQuestion', 'builtin_AskUserQuestion')

/** Agents reach the application's own tools by way of this MCP server. */
export const ZENTRI_TOOLS_MCP_SERVER = 'zentri-tools'
const toRuntimeName = (tool: string): string => `mcp__${ZENTRI_TOOLS_MCP_SERVER}__${tool}`

export const GENERATE_IMAGE_TOOL_NAME = 'generate_image'
export const isGenerateImageToolName = isOneOf(
  GENERATE_IMAGE_TOOL_NAME,
  toRuntimeName(GENERATE_IMAGE_TOOL_NAME),
)
export const NAVIGATE_TOOL_NAME = 'mcp__assistant__navigate'

/** Names the files that an agent has made. */
export const isReportArtifactsToolName = isOneOf('report_artifacts', toRuntimeName('report_artifacts'))
const isChannelConfigToolName = isOneOf('config', toRuntimeName('config'))

/** An agent connects itself to a channel, and its user has to scan a code for that. */
export function isChannelAuthQrCall(name: string, args: unknown): boolean {
  if (!isChannelConfigToolName(name) || !isRecord(args)) return false
  const { action, auth_mode: mode } = args
  return action === 'reconnect_channel' || (action === 'add_channel' && mode === 'qr')
}

/** The servers that run inside the application. */
const OWN_SERVERS: ReadonlySet<string> = new Set([
  ZENTRI_TOOLS_MCP_SERVER,
  'agent-memory',
  'skills',
  'assistant',
  'assistant-files',
])

/** "web_fetch" for the application's own tool of this name, whoever calls it. */
export function getOwnToolName(name: string): string {
  const { serverPart = '', toolPart = name } = parseFunctionCallToolName(name) ?? {}
  return OWN_SERVERS.has(serverPart) ? toolPart : name
}

const isOwnServerToolName = (name: string): boolean => getOwnToolName(name) !== name

/** The application's own tools that chats and agents have in common. */
const isOwnToolName = isOneOf('kb_list', 'kb_read', 'web_fetch', 'read_file', 'fs_read')

/** Calls that are shown as steps of an agent. */
export const isAgentStepToolName = (name: string): boolean =>
  isValidAgentToolsType(name) ||
  isAskUserQuestionToolName(name) ||
  isOwnToolName(name) ||
  isOwnServerToolName(name)
