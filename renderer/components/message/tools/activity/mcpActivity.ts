import { isRecord } from '@shared/utils/isRecord'

import type { ToolDescriptor } from '../toolResponse'
import type { ActivityTarget } from './targets'
import type { ActivityVerb } from './verbs'

/** What a tool of an unknown server does, guessed by the words in its name and description. */
export interface McpPresentation {
  action?: ActivityVerb
  target?: ActivityTarget
}

const words = (...alternatives: string[]) => new RegExp(`_(?:${alternatives.join('|')})_`)

const ACTIONS: readonly [ActivityVerb, RegExp][] = [
  ['delete', words('delete', 'remove', 'clear', 'trash', 'archive', 'drop')],
  ['create', words('create', 'add', 'insert', 'new', 'append', 'upload')],
  ['modify', words('update', 'edit', 'modify', 'write', 'set', 'move', 'rename', 'patch', 'replace')],
  ['send', words('send', 'reply', 'forward', 'post', 'publish', 'notify')],
  ['analyze', words('analy[sz]e', 'summari[sz]e', 'compare', 'count', 'evaluate', 'think(?:ing)?')],
  ['search', words('search', 'find', 'query', 'lookup', 'look_up', 'grep')],
  ['view', words('get', 'read', 'list', 'view', 'fetch', 'show', 'open', 'describe', 'check')],
  ['execute', words('run', 'execute', 'exec', 'command', 'shell', 'terminal', 'call', 'invoke')],
]

const TARGETS: readonly [ActivityTarget, RegExp][] = [
  ['email', words('e_?mails?', 'g?mail', 'inbox')],
  ['calendar', words('calendars?', 'events?', 'meetings?', 'appointments?')],
  ['data', words('data', 'databases?', 'sql', 'tables?', 'rows?', 'spreadsheets?', 'records?')],
  ['imageFiles', words('images?', 'pictures?', 'photos?', 'screenshots?')],
  ['taskList', words('tasks?', 'todos?', 'issues?', 'tickets?')],
  ['webPage', words('web', 'websites?', 'urls?', 'browser', 'pages?', 'https?')],
  ['documentFiles', words('documents?', 'docs?', 'files?', 'notes?', 'wiki')],
]

/** "readFile" as "_read_file_" */
const normalize = (text: string): string =>
  `_${text
    .replaceAll(/([a-z0-9])([A-Z])/g, '$1_$2')
    .toLowerCase()
    .replaceAll(/[^a-z0-9]+/g, '_')}_`.replaceAll(/_+/g, '_')

const findAction = (text: string) => ACTIONS.find(([, pattern]) => pattern.test(text))?.[0]

/** Many servers have one tool for several things and name the thing in the call. */
function getMcpRuntimeAction(args: unknown): ActivityVerb | undefined {
  const action = isRecord(args) ? args['action'] : undefined
  return typeof action === 'string' ? findAction(normalize(action)) : undefined
}

/** Undefined for tools of no MCP server. */
export function getMcpToolGroupPresentation(
  tool: ToolDescriptor,
  args: unknown,
): McpPresentation | undefined {
  if (tool.type !== 'mcp') return undefined
  const identity = `${tool.serverName ?? ''} ${tool.id} ${tool.name}`
  const subject = normalize(`${identity} ${tool.description ?? ''}`)
  const found = TARGETS.find(([, pattern]) => pattern.test(subject))?.[0]
  const isWebSearch = found === 'webPage' && findSearch(subject)
  const action = getMcpRuntimeAction(args) ?? findAction(normalize(identity))
  const target = isWebSearch ? 'webSearch' : found
  return { action, target: target ?? (action && 'relatedContent') }
}

const findSearch = (text: string) =>
  ACTIONS.some(([action, pattern]) => action === 'search' && pattern.test(text))
