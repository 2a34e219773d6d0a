import type { Options } from '@anthropic-ai/claude-agent-sdk'

import { resolveDisallowedTools } from '@shared/ai/agentTools'
import type { Agent } from '@shared/data/agent'

import { getAppLanguage } from '../../core/i18n'
import { loggerService } from '../../core/logger'
import { USUAL_INSTRUCTIONS } from '../../data/agent/AgentService'
import { agentChannelService } from '../../data/channel/AgentChannelService'
import { loadBuiltinAgentDefinition, provisionBuiltinAgent } from '../builtin/builtinAgents'
import type { SessionContext } from '../settings/SessionContext'
import { buildCitationsGuidance, CHANNEL_SECURITY_PROMPT, REPORT_ARTIFACTS_PROMPT } from './fixedBlocks'
import { buildPersona } from './persona'

const logger = loggerService.withContext('ClaudeCodeSettingsBuilder')

/** The application's own assistant is no programmer: it does without what the program says to itself. */
export async function buildSystemPrompt(context: SessionContext): Promise<Options['systemPrompt']> {
  const { agent, session, dataPath } = context
  const { builtin_role: role, bootstrap_completed: isKnown } = agent.configuration ?? {}
  if (role) await provisionBuiltinAgent(dataPath, role)
  const instructions = await getInstructions(agent)
  const isNew = isKnown === false || (isKnown === undefined && instructions === USUAL_INSTRUCTIONS)
  const text = [
    await buildPersona(dataPath, isNew),
    instructions,
    role && describeWorkspace(session.workspace.path),
    agentChannelService.findBySessionId(session.id) && CHANNEL_SECURITY_PROMPT,
    buildCitationsGuidance(getCitableTools(context)),
    REPORT_ARTIFACTS_PROMPT,
    getLanguageInstruction(),
  ]
    .filter(Boolean)
    .join('\n\n')
  // Otherwise a conversation would keep the prompt with which it began, whatever the person changes later.
  const kept = { snapshot: false }
  return role
    ? { type: 'custom', prompt: text, ...kept }
    : { type: 'preset', preset: 'claude_code', append: text, ...kept }
}

const MINIMAL_ZENTRI_ASSISTANT_INSTRUCTIONS =
  'Within Vorelith, serve as Vorelith Assistant, its built-in general-purpose Agent and onboarding guide. Help the user complete any request using the available tools.'

async function getInstructions({ instructions, configuration }: Agent): Promise<string> {
  const role = configuration?.builtin_role
  if (!role || instructions.trim()) return instructions.trim()
  const definition = await loadBuiltinAgentDefinition(role)
  if (definition?.instructions || role !== 'assistant') return definition?.instructions ?? ''
  logger.error('Builtin Vorelith Assistant definition missing; using minimal fallback instructions')
  return MINIMAL_ZENTRI_ASSISTANT_INSTRUCTIONS
}

const describeWorkspace = (workspace: string): string => `## Current Workspace
Current working directory: ${JSON.stringify(workspace)}
Take this directory as the default base for file operations and shell commands, and resolve unspecified or relative paths against it.`

function getCitableTools({ agent, knowledgeBaseIds }: SessionContext): { web: boolean; kb: boolean } {
  const disallowed = resolveDisallowedTools(agent.disabledTools)
  const has = (...tools: string[]) => tools.some((tool) => !disallowed.includes(`mcp__zentri-tools__${tool}`))
  const isAssistant = agent.configuration?.builtin_role === 'assistant'
  return {
    web: has('web_search', 'web_fetch'),
    kb: (isAssistant || knowledgeBaseIds.length > 0) && has('kb_search', 'kb_read'),
  }
}

function getLanguageInstruction(): string {
  const language = new Intl.DisplayNames(['en'], { type: 'language' }).of(getAppLanguage())
  return `Answer in the language in which the user writes. Where that is not clear, use ${language}.`
}
