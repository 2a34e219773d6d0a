import type {
  CanUseTool,
  HookCallback,
  Options,
  PermissionMode,
  PermissionResult,
} from '@anthropic-ai/claude-agent-sdk'
import { existsSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'

import { AGENT_TOOLS, resolveDisallowedTools } from '@shared/ai/agentTools'
import { isRecord } from '@shared/utils/isRecord'

import { application } from '../../core/application'
import { loggerService } from '../../core/logger'
import { agentService } from '../../data/agent/AgentService'
import { readModeSetting } from '../session/sessionModes'
import { steerHooks } from '../session/steerHooks'
import { rewriteCommand } from './commandRewrite'
import { modeAfterPlan } from './permissionModes'
import type { SessionContext } from './SessionContext'
import {
  APPROVAL_REQUIRED,
  decideToolAccess,
  INTERACTIVE,
  NO_CONSENT,
  NOBODY_ANSWERS,
  type Verdict,
} from './toolAccess'
import { toolApprovalRegistry } from './toolApprovals'

const logger = loggerService.withContext('ClaudeCodeSettingsBuilder')

type ToolPermissions = Pick<
  Options,
  | 'allowDangerouslySkipPermissions'
  | 'additionalDirectories'
  | 'canUseTool'
  | 'hooks'
  | 'tools'
  | 'disallowedTools'
>

/**
 * Who decides about the calls of tools. Every call passes the hook, which reads the table of `toolAccess.ts`. What it
 * asks, and what the program lets nobody do unasked, comes to the person.
 */
export async function buildToolPermissions(context: SessionContext, mode: string): Promise<ToolPermissions> {
  const { agent, session, dataPath } = context
  /** The calls about which the table wants a person asked. */
  const asked: Asked = new Map()
  const { PreToolUse, PostToolUse, PostToolUseFailure } = steerHooks(session.id)
  const time = { hooks: [timeTool(session.id)] }
  const decide = { hooks: [readTable(context, asked)], onFailure: 'block' as const }
  const isRepository = existsSync(path.join(session.workspace.path, '.git'))
  const isOffered = (name: string) => name !== 'EnterWorktree' || isRepository
  const disallowedTools = resolveDisallowedTools(agent.disabledTools, isOffered)
  return {
    // The person may choose it later, as when a plan waits for its answer. As root the program doesn't start with it.
    allowDangerouslySkipPermissions: mode === 'bypassPermissions' || process.getuid?.() !== 0,
    additionalDirectories: [dataPath],
    canUseTool: askThePerson(context, asked),
    hooks: {
      PreToolUse: [decide, ...PreToolUse],
      PostToolUse: [time, ...PostToolUse],
      PostToolUseFailure: [time, ...PostToolUseFailure],
    },
    // What isn't named is not offered, whatever else a new version brings.
    tools: AGENT_TOOLS.flatMap(({ name }) => (disallowedTools.includes(name) ? [] : name)),
    disallowedTools,
  }
}

type Asked = Map<string, Verdict>

const readTable =
  ({ agent: { id }, session, dataPath }: SessionContext, asked: Asked): HookCallback =>
  async (event) => {
    if (event.hook_event_name !== 'PreToolUse') return {}
    const { tool_name: tool, tool_input: input, tool_use_id: toolCallId, permission_mode, agent_id } = event
    const agent = agentService.getAgent(id)
    const verdict = agent
      ? await decideToolAccess({
          tool,
          input: isRecord(input) ? input : {},
          mode: permission_mode ?? 'default',
          interaction: getInteraction(session.id, agent_id),
          agent,
          workspace: session.workspace.path,
          folder: event.cwd,
          dataPath,
          outputs: listOutputs(event.transcript_path),
        })
      : { access: 'deny' as const, reason: 'The agent was deleted.', isUnattended: false }
    // The program doesn't know the proposed command, and would ask about it where nobody has to.
    const isRewritten = verdict?.access === 'ask' || permission_mode === 'bypassPermissions'
    const updatedInput =
      verdict?.access !== 'deny' && isRewritten ? await rewriteInput(tool, input) : undefined
    if (!verdict && !updatedInput) return {}
    if (verdict?.access === 'ask') asked.set(toolCallId, verdict)
    if (verdict?.access === 'deny')
      logger.info('Refused a tool call', { sessionId: session.id, tool, reason: verdict.reason })
    if (verdict?.isUnattended) runtime().tellUnattendedRefusal(session.id)
    return {
      hookSpecificOutput: {
        hookEventName: 'PreToolUse',
        ...(verdict && { permissionDecision: verdict.access, permissionDecisionReason: verdict.reason }),
        ...(updatedInput && { updatedInput }),
      },
    }
  }

/** The folders in which the program keeps what the commands and subagents of a session have said. */
function listOutputs(transcript: string): string[] {
  const { dir: project, name: id } = path.parse(transcript)
  const owner = process.getuid ? `claude-${process.getuid()}` : 'claude'
  const temporary = [os.tmpdir(), '/tmp'].map((folder) =>
    path.join(folder, owner, path.basename(project), id, 'tasks'),
  )
  return [path.join(project, id), ...temporary]
}

/** People see with the answer how long its tools took. */
const timeTool =
  (sessionId: string): HookCallback =>
  async (event) => {
    if ('duration_ms' in event && event.duration_ms !== undefined) {
      const { tool_use_id: toolCallId, tool_name: toolName, duration_ms: durationMs } = event
      runtime().recordToolExecutionTiming(sessionId, { toolCallId, toolName, durationMs })
    }
    return {}
  }

async function rewriteInput(tool: string, input: unknown): Promise<Record<string, unknown> | undefined> {
  if (tool !== 'Bash' || !isRecord(input)) return undefined
  const command = await rewriteCommand(input.command)
  if (command === undefined) return undefined
  logger.info('rtk rewrote Bash command', { before: input.command, after: command })
  return { ...input, command }
}

const askThePerson =
  ({ agent, session: { id: sessionId } }: SessionContext, asked: Asked): CanUseTool =>
  async (toolName, input, { signal, toolUseID: toolCallId, agentID, matchedAskRule }) => {
    if (signal.aborted) return deny('Tool request was cancelled')
    const { currentTurn, userResponse } = getInteraction(sessionId, agentID)
    const isSubagent = Boolean(agentID)
    const verdict = asked.get(toolCallId)
    asked.delete(toolCallId)
    const isOwnQuestion = verdict !== undefined && !verdict.isOrdinary
    const needsPerson = isOwnQuestion || INTERACTIVE.includes(toolName) || Boolean(matchedAskRule)
    const isLate = currentTurn === 'none' && !isSubagent && !needsPerson
    if (userResponse === 'unavailable' || isLate) {
      logger.warn('Approval requested outside a live interactive turn — denying', { toolName, isSubagent })
      const isKnown = [...INTERACTIVE, ...APPROVAL_REQUIRED].includes(toolName)
      if (!isKnown && currentTurn === 'none') return deny(TOO_LATE)
      runtime().tellUnattendedRefusal(sessionId)
      return deny(isKnown ? NOBODY_ANSWERS : NO_CONSENT)
    }
    const presentation = userResponse === 'stream' && !isSubagent ? 'stream' : 'message'
    const answer = await new Promise<PermissionResult>((resolve) => {
      const approvalId = crypto.randomUUID()
      toolApprovalRegistry.register({
        approvalId,
        sessionId,
        toolCallId,
        toolName,
        originalInput: input,
        presentation,
        signal,
        resolve,
      })
      runtime().presentToolApproval(sessionId, {
        approvalId,
        toolCallId,
        toolName,
        input,
        presentation,
        explanation: verdict?.explanation,
      })
    })
    if (toolName !== 'ExitPlanMode' || answer.behavior !== 'allow' || isSubagent) return answer
    // By itself the program would go back to the mode before, which the person may have taken from it since.
    const mode = modeAfterPlan(readModeSetting(agent.id)) as PermissionMode
    return { ...answer, updatedPermissions: [{ type: 'setMode', mode, destination: 'session' }] }
  }

const runtime = () => application.get('AgentSessionRuntimeService')

const getInteraction = (sessionId: string, subagentId: string | undefined) =>
  runtime().getInteractionState(sessionId, { isSubagent: Boolean(subagentId) })

const TOO_LATE =
  'This tool call arrived after its turn had already ended, so no one can approve it. Request it again in your next turn if you still need it.'

const deny = (message: string): PermissionResult => ({ behavior: 'deny', message })
