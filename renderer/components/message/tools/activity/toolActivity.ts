import { isRecord } from '@shared/utils/isRecord'
import type { TFunction } from 'i18next'

import { getFilePreviewFileName } from '../../../file-preview/paths'
import { getOwnToolName } from '../toolNames'
import { hasFailed, isActiveStatus, isGivenUp, type ToolResponse } from '../toolResponse'
import { readCommand } from './commands'
import { getMcpToolGroupPresentation, type McpPresentation } from './mcpActivity'
import { getReadableSearchTarget } from './targets'
import { sayActivity } from './verbs'

/** What a call does or has done: "Viewed file", "visitors-2025.csv". */
interface ToolActivity {
  label: string
  description?: string
}

type Describe = (
  args: Record<string, unknown>,
  say: (
    ...activity: Parameters<typeof sayActivity> extends [unknown, unknown, ...infer Rest] ? Rest : never
  ) => string,
) => ToolActivity

const viewsFile: Describe = ({ file_path: path, filename = path }, say) => ({
  label: say('view', 'file'),
  description: getFileName(filename),
})
const modifiesFile: Describe = ({ file_path: path, notebook_path: notebook = path }, say) => ({
  label: say('modify', 'file'),
  description: getFileName(notebook),
})
const searchesWeb: Describe = ({ query }, say) => ({
  label: say('search', 'webSearch'),
  description: getString(query),
})
const viewsPage: Describe = ({ url, urls }, say) => ({
  label: say('view', 'webPage'),
  description: getString(url) ?? (Array.isArray(urls) ? urls.join(', ') : undefined),
})
const searches: Describe = ({ pattern, query = pattern }, say) => {
  const found = getReadableSearchTarget(getString(query) ?? '')
  return 'phrase' in found
    ? { label: say('search'), description: found.phrase }
    : { label: say('search', found.target) }
}

const runsCommand: Describe = ({ command }, say) => {
  const { verb, target } = readCommand(getString(command) ?? '')
  return { label: say(verb, target) }
}

const CHANNEL_ACTION = /^(add|update|remove|reconnect)_channel$/
const configures: Describe = ({ action }, say) => {
  const [, channel] = CHANNEL_ACTION.exec(getString(action) ?? '') ?? []
  if (!channel) return { label: say(action === 'status' ? 'view' : 'modify', 'ownSettings') }
  const verb = channel === 'remove' ? 'delete' : channel === 'update' ? 'modify' : 'connect'
  return { label: say(verb, 'chatChannel') }
}

/** The tools that are best told by what they do; the others are called by their names. */
const ACTIVITIES: Readonly<Record<string, Describe>> = {
  Read: viewsFile,
  read_file: viewsFile,
  fs_read: viewsFile,
  Write: ({ file_path: path }, say) => ({ label: say('write', 'file'), description: getFileName(path) }),
  Edit: modifiesFile,
  MultiEdit: modifiesFile,
  NotebookEdit: modifiesFile,
  Glob: searches,
  Grep: searches,
  WebSearch: searchesWeb,
  web_search: searchesWeb,
  WebFetch: viewsPage,
  web_fetch: viewsPage,
  Bash: runsCommand,
  PowerShell: runsCommand,
  config: configures,
}

/** Undefined when a tool's name says more. */
export function getReadableToolActivity(
  toolName: string,
  args: unknown,
  isActive: boolean,
  t: TFunction,
): ToolActivity | undefined {
  const name = getOwnToolName(toolName)
  if (!Object.hasOwn(ACTIVITIES, name)) return undefined
  return ACTIVITIES[name]!(isRecord(args) ? args : {}, (...activity) => sayActivity(t, isActive, ...activity))
}

const getMcpToolGroupActivity = (
  { action, target }: McpPresentation,
  isActive: boolean,
  t: TFunction,
): ToolActivity =>
  action
    ? { label: sayActivity(t, isActive, action, target) }
    : { label: t(`message.tools.activity.${isActive ? 'using' : 'used'}Extension`) }

/** One call in one sentence, for the line that stands for several. */
export function getToolGroupSemanticTitle(toolResponse: ToolResponse, t: TFunction): string {
  const { tool, arguments: args, status } = toolResponse
  const isActive = isActiveStatus(status) || isGivenUp(status) || hasFailed(toolResponse)
  const mcp = getMcpToolGroupPresentation(tool, args)
  if (mcp && hasFailed(toolResponse)) return t('message.tools.activity.extensionFailed')
  const activity =
    getReadableToolActivity(tool.name, args, isActive, t) ??
    (mcp && getMcpToolGroupActivity(mcp, isActive, t))
  if (!activity) return t(isActive ? 'message.processing' : 'message.tools.processed')
  const { label, description } = activity
  if (!description) return label
  const isSaid = description.toLowerCase().includes(label.toLowerCase())
  return isSaid ? description : `${label} ${description}`
}

const getString = (value: unknown): string | undefined =>
  typeof value === 'string' && value.trim() !== '' ? value.trim() : undefined

export function getFileName(path: unknown): string | undefined {
  const text = getString(path)
  return text && getFilePreviewFileName(text)
}
