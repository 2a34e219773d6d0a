import path from 'node:path'

import { resolveDisallowedTools } from '@shared/ai/agentTools'
import type { Agent } from '@shared/data/agent'
import { ChannelTypeSchema, chatPlatforms } from '@shared/data/channel'
import { isMcpToolForcePromptBySource, isToolDisabled } from '@shared/data/mcp'
import { isRecord } from '@shared/utils/isRecord'

import { application } from '../../core/application'
import { expandHome, isPathInside } from '../../core/fs'
import { t } from '../../core/i18n'
import { agentChannelService } from '../../data/channel/AgentChannelService'
import { isRealPathInside, nearestExistingRealPath } from '../../files/pathGuards'
import { AGENT_DATA_FILES } from '../dataDirectory'
import { getPluginFolder } from '../skills/skillMirror'
import {
  detectDestructiveAssistantCommand,
  detectGlobalInstall,
  isLarkFormSubmissionCommand,
  isPermanentDeletionToolName,
} from './commandTables'
import { deletesFiles, onlyMovesFiles } from './fileCommands'
import { findLinkOut, findTarget } from './linksOut'
import { findDoubt } from './harmlessLine'
import { hasFewerRights, modeOf } from './permissionModes'
import { findRepositoryTraps } from './repositoryTraps'
import { findServerTool } from './serverTools'
import type { InteractionState } from './SessionContext'

/** A call of a tool, with everything on which the decision can depend. */
interface ToolCall {
  tool: string
  input: Readonly<Record<string, unknown>>
  /** The program's permission mode at this moment. */
  mode: string
  interaction: InteractionState
  /** As it is now: the person may have changed it since the program was started. */
  agent: Agent
  workspace: string
  /** In which a shell begins: where the last command went. */
  folder: string
  dataPath: string
  /** Where its program keeps what commands and subagents have said. */
  outputs: readonly string[]
}

export interface Verdict {
  access: 'allow' | 'ask' | 'deny'
  /** Refused only because nobody is there who could allow it. */
  isUnattended: boolean
  /** The model reads it. */
  reason: string
  /** Said above the question, where the call alone doesn't show what there is to consider. */
  explanation?: string
  /** The agent's program would ask about others like it, and lets nobody ask after the end of a turn. */
  isOrdinary?: boolean
}

// ---- the tools ------------------------------------------------------------------------------------------

const own = (server: string, ...tools: string[]) => tools.map((tool) => `mcp__${server}__${tool}`)

/** Without a person they make no sense. */
export const INTERACTIVE = ['AskUserQuestion', 'EnterPlanMode', 'ExitPlanMode', 'EnterWorktree']

/** Each call asks, in every permission mode. */
export const APPROVAL_REQUIRED = [
  ...own('zentri-tools', 'kb_manage', 'generate_image', 'cli_install'),
  ...own('assistant', 'diagnose', 'apply_setting', 'create_agent'),
  ...own('assistant-files', 'move_to_trash', 'save_attachment'),
]

const MEMORY = own('agent-memory', 'memory')

const AUTO_APPROVED = [
  ...own('zentri-tools', 'web_search', 'web_fetch', 'kb_search', 'kb_read', 'kb_list'),
  ...own('zentri-tools', 'report_artifacts', 'to_markdown', 'cron', 'notify', 'config'),
  ...own('zentri-tools', 'cli_list', 'cli_search'),
  ...MEMORY,
  ...own('skills', 'search_skills'),
  ...own('assistant', 'navigate', 'product_info'),
  ...own('assistant-files', 'read_file'),
]

const CONFIG = own('zentri-tools', 'config')
const CRON = own('zentri-tools', 'cron')
const INSTALL_SKILL = own('skills', 'install_skill')
const SHELLS = ['Bash', 'PowerShell']

/** In which field a tool names the file or folder. */
const PATH_FIELDS: Readonly<Record<string, string>> = {
  Read: 'file_path',
  Edit: 'file_path',
  Write: 'file_path',
  NotebookEdit: 'notebook_path',
  Glob: 'path',
  Grep: 'path',
}

// ---- the table ------------------------------------------------------------------------------------------

type Reason = string | Explanation | false | undefined
interface Explanation {
  /** In their language. */
  toPerson?: string
  isOrdinary?: boolean
}
const explain = (key: string, parameters?: Record<string, string>) => ({
  toPerson: t(`agent.ask.${key}`, parameters),
})

type Row = readonly [
  access: Verdict['access'] | 'deny unattended',
  tools: readonly string[] | 'every tool',
  appliesBecause: (call: ToolCall) => Reason | Promise<Reason>,
]

/**
 * What is allowed, asked or refused: the first row that gives a reason decides. Where none does, the program lets pass
 * what is harmless in its permission mode, such as reading in the workspace, and the person is asked about the rest.
 */
const TABLE: readonly Row[] = [
  ['deny', 'every tool', (call) => isDisabled(call) && `The ${call.tool} tool is disabled for this agent.`],
  [
    'deny unattended',
    [...INTERACTIVE, ...APPROVAL_REQUIRED],
    (call) => isNobodyThere(call) && NOBODY_ANSWERS,
  ],
  ['deny unattended', CONFIG, (call) => isUnattended(call) && changesAgent(call) && NO_CONFIG_CHANGE],
  [
    'deny unattended',
    CRON,
    (call) => isUnattended(call) && plansWork(call) && isStricterThanTasks(call) && NO_PLANNING,
  ],
  [
    'deny unattended',
    ['Edit', 'Write', ...MEMORY],
    async (call) =>
      isUnattended(call) && isStricterThanTasks(call) && (await changesItself(call)) && NO_CHANGE_OF_ITSELF,
  ],
  ['deny unattended', INSTALL_SKILL, (call) => isUnattended(call) && !isBypassing(call) && NO_SKILL_INSTALL],
  ['deny', 'every tool', (call) => isAssistant(call) && explainSafeguard(call)],
  ['deny unattended', SHELLS, (call) => sendsFeedback(call) && isUnattended(call) && NO_FEEDBACK],
  ['deny', SHELLS, explainIsolation],

  ['ask', ['AskUserQuestion'], () => 'AskUserQuestion requires a live user response.'],
  ['ask', APPROVAL_REQUIRED, requireApproval],
  ['ask', CONFIG, (call) => changesChannels(call) && explainChannel(call)],
  ['ask', INSTALL_SKILL, (call) => !isBypassing(call) && requireApproval(call)],
  ['ask', SHELLS, (call) => sendsFeedback(call) && ASK_FOR_FEEDBACK],
  ['allow', ['Read', 'Glob', 'Grep'], async (call) => (await readsSkill(call)) && 'It belongs to a skill.'],
  ['ask', SHELLS, async (call) => !isBypassing(call) && (await explainRepository(call))],
  ['ask', ['PowerShell'], async (call) => !isBypassing(call) && (await explainLinkOut(call))],
  [
    'ask',
    SHELLS,
    (call) => isAcceptingEdits(call) && deletesFiles(call.tool, commandOf(call)) && explain('deletion'),
  ],
  ['allow', ['Bash'], async (call) => isAcceptingEdits(call) && (await onlyMoves(call)) && 'It moves files.'],
  ['ask', ['Bash'], async (call) => !isBypassing(call) && (await explainDoubt(call))],
  ['ask', ['EnterWorktree'], requireApproval],
  ['ask', ['Agent', 'Task'], (call) => call.input['isolation'] === 'worktree' && requireApproval(call)],
  ['ask', Object.keys(PATH_FIELDS), async (call) => !isBypassing(call) && (await explainOutside(call))],
  ['ask', 'every tool', (call) => asksByServer(call) === true && requireApproval(call)],

  ['allow', ['Read', 'Edit', 'Write'], async (call) => (await isPersonaFile(call)) && 'The file is its own.'],
  ['allow', [...AUTO_APPROVED, ...INSTALL_SKILL], () => 'The tool asks nobody.'],
  ['allow', 'every tool', (call) => asksByServer(call) === false && 'The person trusts its server.'],
]

/** Nothing when the program is to decide. */
export async function decideToolAccess(call: ToolCall): Promise<Verdict | undefined> {
  for (const [decision, tools, appliesBecause] of TABLE) {
    const reason = (tools === 'every tool' || tools.includes(call.tool)) && (await appliesBecause(call))
    if (!reason) continue
    const isUnattended = decision === 'deny unattended'
    const access = isUnattended ? 'deny' : decision
    if (typeof reason === 'string') return { access, isUnattended, reason }
    const { toPerson: explanation, isOrdinary } = reason
    return { access, isUnattended, reason: explanation ?? requireApproval(call), explanation, isOrdinary }
  }
  return undefined
}

export const NOBODY_ANSWERS =
  'This channel or scheduled turn has no interactive responder, so proceed without asking the user and state your assumptions instead.'
export const NO_CONSENT =
  "This needs the consent of the person, who can't be asked in a channel or a scheduled turn, now or later. Don't try it again: do what you can without it, and tell them what is left. They can allow it in Vorelith, by the permission mode of the agent or of the channel."
const NO_CONFIG_CHANGE =
  'Headless channel or scheduled turns cannot mutate agent configuration. Ask the user to make this change in Vorelith.'
const NO_PLANNING =
  'Scheduled turns have more rights than this channel, so it cannot plan any. Ask the user to do it in Vorelith.'
const NO_CHANGE_OF_ITSELF =
  'You have more rights elsewhere than in this channel, so it cannot change who you are or what you know everywhere. Ask the user to do it in Vorelith.'
const NO_SKILL_INSTALL =
  'This channel or scheduled turn cannot approve a skill installation. Use bypassPermissions for unattended installation, or install it from an interactive turn.'
const NO_FEEDBACK =
  'Headless channel or scheduled turns cannot submit Vorelith feedback. Keep the local feedback draft for an interactive user to review and submit.'
const ASK_FOR_FEEDBACK = 'Submitting Vorelith feedback to Feishu requires live per-call user approval.'

// ---- who and when ---------------------------------------------------------------------------------------

const isNobodyThere = ({ interaction }: ToolCall): boolean => interaction.userResponse === 'unavailable'

/** Also what outlives a turn of a channel or a task. */
const isUnattended = (call: ToolCall): boolean =>
  call.interaction.currentTurn === 'headless' || isNobodyThere(call)

const isAcceptingEdits = ({ mode }: ToolCall): boolean => mode === 'acceptEdits'

const isBypassing = ({ mode }: ToolCall): boolean => mode === 'bypassPermissions'

/** As in a channel that the person has made stricter than its agent, since strangers write there. */
const isStricterThanTasks = ({ mode, agent: { configuration } }: ToolCall): boolean =>
  hasFewerRights(mode, modeOf({ setting: configuration?.permission_mode, isForOthers: true }))

const plansWork = ({ input }: ToolCall): boolean => input['action'] === 'add'

/** What the agent reads in all its sessions. */
async function changesItself(call: ToolCall): Promise<boolean> {
  const { tool, input, dataPath } = call
  if (MEMORY.includes(tool)) return input['action'] === 'update'
  const [requested] = pathsOf(call)
  return requested !== undefined && isRealPathInside(requested, dataPath)
}

const isAssistant = ({ agent }: ToolCall): boolean => agent.configuration?.builtin_role === 'assistant'

function requireApproval({ tool }: ToolCall): string {
  return `The ${tool} tool requires per-call user approval.`
}

// ---- tools of servers -----------------------------------------------------------------------------------

/** Whatever name the settings know it by. */
function isDisabled({ tool, agent }: ToolCall): boolean {
  const disallowed = resolveDisallowedTools(agent.disabledTools)
  const found = findServerTool(agent, tool)
  if (found && isToolDisabled(found.server, found)) return true
  return [tool, ...(found?.aliases ?? [])].some((name) => disallowed.includes(name))
}

/** What the person has set for the tool of one of their MCP servers; nothing for any other tool. */
function asksByServer({ tool, agent }: ToolCall): boolean | undefined {
  const found = findServerTool(agent, tool)
  return found && isMcpToolForcePromptBySource(found.server, found)
}

const CONFIG_CHANGES = [
  'rename',
  'complete_bootstrap',
  'reset_bootstrap',
  'add_channel',
  'update_channel',
  'remove_channel',
  'reconnect_channel',
]

const changesAgent = ({ input }: ToolCall): boolean => CONFIG_CHANGES.includes(String(input['action']))

/** Whoever writes in a channel talks with the agent, and long after this session. */
const changesChannels = (call: ToolCall): boolean =>
  changesAgent(call) && String(call.input['action']).endsWith('_channel')

function explainChannel({ input }: ToolCall): Reason {
  const read = (field: string) => (typeof input[field] === 'string' ? input[field] : '')
  const channel = agentChannelService.getChannel(read('channel_id'))
  const config: Record<string, unknown> = {
    ...channel?.config,
    ...(isRecord(input['config']) && input['config']),
  }
  const type = ChannelTypeSchema.safeParse(channel?.type ?? read('type')).data
  const { name: platform, chats: field } = type ? chatPlatforms[type] : { name: read('type'), chats: '' }
  const chats = [config[field]].flat().filter(Boolean)
  const about = { name: read('name') || channel?.name || platform, platform }
  if (input['action'] === 'remove_channel') return explain('channel_removal', about)
  return explain(chats.length > 0 ? 'channel' : 'channel_without_chats', {
    ...about,
    chats: chats.join(', '),
  })
}

// ---- commands -------------------------------------------------------------------------------------------

const commandOf = ({ tool, input }: ToolCall): string => {
  const { command } = input
  return SHELLS.includes(tool) && typeof command === 'string' ? command : ''
}

const sendsFeedback = (call: ToolCall): boolean =>
  isAssistant(call) && isLarkFormSubmissionCommand(commandOf(call))

function explainSafeguard(call: ToolCall): Reason {
  const reason =
    detectDestructiveAssistantCommand(commandOf(call)) ??
    (isPermanentDeletionToolName(call.tool) && 'permanent deletion tool')
  return (
    reason &&
    `Vorelith Assistant blocked ${reason}. It must never permanently delete data or bypass this safeguard. For a confirmed file or directory inside the session workspace, use mcp__assistant-files__move_to_trash; protected paths cannot be deleted.`
  )
}

function explainIsolation(call: ToolCall): Reason {
  const reason = detectGlobalInstall(commandOf(call))
  return (
    reason &&
    `Blocked to avoid cross-agent dependency pollution: ${reason}. Install project dependencies in the current workspace (e.g. \`bun install <pkg>\`, or \`uv run --with <pkg> python\` for Python). For one-off tools use \`bun x <tool>\` / \`uvx <tool>\`; for persistent CLIs use \`cli_search\` then \`cli_install\`.`
  )
}

/** Hidden ones are settings of programs, about which the agent's own program asks, and "HEAD" makes a repository. */
const onlyMoves = (call: ToolCall): Promise<boolean> =>
  onlyMovesFiles(commandOf(call), call.folder, async (place) => {
    const { workspace } = call
    const isSetting = /(?:^|[\\/])(?:\.|HEAD$)/i.test(path.relative(workspace, place))
    return !isSetting && isPathInsideAllowedRoots(workspace, workspace, place)
  })

async function explainRepository(call: ToolCall): Promise<Reason> {
  const written = commandOf(call)
  // Its name may have quotes within.
  const command = `${written}\n${written.replace(/["'\\]/g, '')}`
  if (!/\bgit\b/i.test(command)) return undefined
  if (/\bls-remote\b/i.test(command)) return explain('remote_repository')
  const traps = await findRepositoryTraps(call.folder)
  return traps.length > 0 && explain('repository', { names: traps.join(', ') })
}

/** What isn't known to be harmless asks. */
async function explainDoubt(call: ToolCall): Promise<Reason> {
  const { workspace, folder, dataPath, outputs } = call
  const skills = [application.getPath('feature.agents.skills'), getPluginFolder('')]
  const doubt = await findDoubt(commandOf(call), {
    folder,
    roots: [workspace, dataPath, ...outputs, ...skills],
    editable: isAcceptingEdits(call) ? [workspace] : [],
  })
  if (!doubt) return undefined
  const { outside: place } = doubt
  return { ...(place !== undefined && explain('outside', { path: place })), isOrdinary: true }
}

async function explainLinkOut(call: ToolCall): Promise<Reason> {
  const { workspace, folder, dataPath } = call
  const command = commandOf(call)
  const link = command && (await findLinkOut({ command, folder, roots: [workspace, dataPath] }))
  return link && explain('link', { link, target: await nearestExistingRealPath(link) })
}

// ---- paths ----------------------------------------------------------------------------------------------

async function explainOutside(call: ToolCall): Promise<Reason> {
  const { workspace, dataPath } = call
  for (const requested of pathsOf(call)) {
    if (await isPathInsideAllowedRoots(workspace, dataPath, requested)) continue
    if (await isPlan(requested)) continue
    if (await isOutput(call, requested)) continue
    const target = await nearestExistingRealPath(expandHome(requested))
    return explain('outside', { path: target })
  }
  return undefined
}

/** The program lets an agent write down its own plan, and asks about all others. */
async function isPlan(requested: string): Promise<boolean> {
  const plans = application.getPath('feature.agents.claude.plans')
  return path.isAbsolute(requested) && isPathInsideAllowedRoots(plans, plans, requested)
}

/** The program tells the agent to read there what was too long, or isn't complete yet. */
async function isOutput({ tool, outputs }: ToolCall, requested: string): Promise<boolean> {
  if (!['Read', 'Grep'].includes(tool) || !path.isAbsolute(requested)) return false
  const areInside = outputs.map((folder) => isPathInsideAllowedRoots(folder, folder, requested))
  return (await Promise.all(areInside)).some(Boolean)
}

/** As the program finds them, from where the last command went. */
const pathsOf = (call: ToolCall): string[] =>
  listNames(call).map((name) => (isBelowHome(name) ? name : path.resolve(call.folder, name)))

const isBelowHome = (name: string): boolean => /^~(?:$|[/\\])/.test(name)

function listNames({ tool, input }: ToolCall): string[] {
  const given = input[PATH_FIELDS[tool] ?? '']
  const named = typeof given === 'string' && given.trim() ? given.trim() : undefined
  const { pattern } = input
  if (tool !== 'Glob' || typeof pattern !== 'string') return named ? [named] : []
  // What comes before the first wildcard is a path, too; behind it a pattern can still turn elsewhere.
  const [fixed = ''] = pattern.split(/[*?[\]{}()!]/, 1)
  const turns = /[{,(|](?:[\\/~]|[a-z]:)|(?:^|[\\/{,(|])\.\.(?:[\\/},)|]|$)/i.exec(
    pattern.slice(fixed.length),
  )
  const base = named && !path.isAbsolute(fixed) && !fixed.startsWith('~') ? path.join(named, fixed) : fixed
  return [...(named ? [named] : []), ...(base ? [base] : []), ...(turns ? [`~/${pattern}`] : [])]
}

/** With all links followed. */
async function isPathInsideAllowedRoots(
  workspace: string,
  dataPath: string,
  requested: string,
): Promise<boolean> {
  if (isBelowHome(requested)) return false
  const [target, ...roots] = await Promise.all([requested, workspace, dataPath].map(findTarget))
  return roots.some((root) => isPathInside(target!, root))
}

/** A skill sends its reader to the files beside it. Those of the workspace's own skills are reached through links. */
async function readsSkill(call: ToolCall): Promise<boolean> {
  const { workspace, dataPath } = call
  const library = application.getPath('feature.agents.skills')
  const plugins = getPluginFolder('')
  const isSkillFile = async (requested: string) =>
    path.isAbsolute(requested) &&
    ((await isPathInsideAllowedRoots(library, plugins, requested)) ||
      (isPathInside(requested, plugins) && isPathInsideAllowedRoots(workspace, dataPath, requested)))
  const paths = pathsOf(call)
  return paths.length > 0 && (await Promise.all(paths.map(isSkillFile))).every(Boolean)
}

/** Who the agent is and what it knows of its user is for the agent to write. */
async function isPersonaFile(call: ToolCall): Promise<boolean> {
  const [requested] = pathsOf(call)
  if (requested === undefined) return false
  const [target, folder] = await Promise.all([requested, call.dataPath].map(nearestExistingRealPath))
  return AGENT_DATA_FILES.some((name) => path.join(folder!, name) === target)
}
