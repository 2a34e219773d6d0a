import fs from 'node:fs/promises'
import path from 'node:path'

import { type AgentConfiguration, type AgentSession, sanitizeAgentConfiguration } from '@shared/data/agent'
import { isGatewayRoutableModel } from '@shared/data/model'
import { getErrorMessage } from '@shared/utils/errorMessage'
import { isRecord } from '@shared/utils/isRecord'
import { v4 } from 'uuid'

import { application } from '../../core/application'
import { getAppLanguage } from '../../core/i18n'
import { loggerService } from '../../core/logger'
import { agentService } from '../../data/agent/AgentService'
import { agentSessionService } from '../../data/agent/AgentSessionService'
import { notifyDataApiDataChange } from '../../data/api/dataChange'
import { modelService } from '../../data/model/ModelService'
import { isMissing } from '../../files/pathGuards'
import { AGENT_DATA_FILES } from '../dataDirectory'

const logger = loggerService.withContext('BuiltinAgents')

/** The application's own agents, by their roles. What they are lies in a folder of `resources/agents/`. */
const TEMPLATE_NAME_BY_ROLE: Readonly<Record<string, string>> = { assistant: 'zentri-assistant' }
const ASSISTANT = 'assistant'
const MEMORY = 'memory'

interface BuiltinAgentDefinition {
  name: string | undefined
  instructions: string | undefined
  configuration: unknown
  /** Skills that it always has. */
  skills: string[] | undefined
}

// ---- what they are --------------------------------------------------------------------------------------

function getTemplateFolder(role: string): string | undefined {
  const name = Object.hasOwn(TEMPLATE_NAME_BY_ROLE, role) ? TEMPLATE_NAME_BY_ROLE[role] : undefined
  if (name) return path.join(application.getPath('feature.agents.builtin'), name)
  logger.warn('Unknown builtin role, skipping provisioning', { role })
  return undefined
}

/** Nothing when it can't be read: an agent works without it, too. */
export async function loadBuiltinAgentDefinition(
  role: string,
  language: string = getAppLanguage(),
): Promise<BuiltinAgentDefinition | undefined> {
  const folder = getTemplateFolder(role)
  if (!folder) return undefined
  const file = path.join(folder, 'agent.json')
  try {
    const stored: unknown = JSON.parse(await fs.readFile(file, 'utf8'))
    const { name, instructions, configuration, skills } = isRecord(stored) ? stored : {}
    if (skills !== undefined && !isListOfTexts(skills)) {
      throw new Error('Builtin agent skills must be a string array')
    }
    return {
      name: resolveLocalizedField(name, language),
      instructions: resolveLocalizedField(instructions, language),
      configuration,
      skills,
    }
  } catch (error) {
    const message = isMissing(error)
      ? 'Builtin agent definition not found'
      : 'Failed to load builtin agent definition'
    logger.error(message, { role, file, error: getErrorMessage(error) })
    return undefined
  }
}

const isListOfTexts = (value: unknown): value is string[] =>
  Array.isArray(value) && value.every((item) => typeof item === 'string')

/** A text, or one for each language: the language itself, else a relative of it, else English, else any. */
export function resolveLocalizedField(value: unknown, language: string): string | undefined {
  if (typeof value === 'string') return value
  if (!isRecord(value)) return undefined
  const [family = ''] = language.split('-')
  const relative = Object.keys(value).find((key) => key.startsWith(family))
  const candidates = [value[language], relative && value[relative], value['en-US'], Object.values(value)[0]]
  return candidates.find((text): text is string => typeof text === 'string' && text !== '')
}

async function loadBuiltinAssistantDefaults(
  language?: string,
): Promise<{ name: string; configuration: AgentConfiguration }> {
  const definition = await loadBuiltinAgentDefinition(ASSISTANT, language)
  if (!definition) throw new Error('Vorelith Assistant package definition is unavailable')
  const { data, invalidKeys } = sanitizeAgentConfiguration(definition.configuration)
  if (!data || invalidKeys.length > 0) {
    const keys = invalidKeys.join(', ') || '<root>'
    throw new Error(`Vorelith Assistant package configuration is invalid: ${keys}`)
  }
  return {
    name: definition.name?.trim() || 'Vorelith Assistant',
    configuration: { ...data, builtin_role: ASSISTANT },
  }
}

// ---- what they find in their folders ---------------------------------------------------------------------

/** Gives the agent what it lacks; what it or its user has written stays. */
export async function provisionBuiltinAgent(dataPath: string, role: string): Promise<void> {
  const template = getTemplateFolder(role)
  if (!template) return
  try {
    await fs.mkdir(dataPath, { recursive: true })
    for (const name of AGENT_DATA_FILES) {
      await fillFile(path.join(template, name), path.join(dataPath, name))
    }
    await copyMissing(path.join(template, MEMORY), path.join(dataPath, MEMORY))
  } catch (error) {
    const details = { role, dataPath, error: getErrorMessage(error) }
    logger.error('Failed to provision builtin agent data', details)
  }
}

async function fillFile(source: string, target: string): Promise<void> {
  const status = await fs.lstat(target).catch(ignoreMissing)
  // A link is left alone, wherever it leads.
  if (status && !(status.isFile() && status.size === 0)) return
  await fs.copyFile(source, target).catch(ignoreMissing)
}

async function copyMissing(source: string, target: string): Promise<void> {
  const entries = (await fs.readdir(source, { withFileTypes: true }).catch(ignoreMissing)) ?? []
  if (entries.length > 0) await fs.mkdir(target, { recursive: true })
  for (const entry of entries) {
    const [from, to] = [path.join(source, entry.name), path.join(target, entry.name)]
    if (entry.isDirectory()) await copyMissing(from, to)
    else if (!(await fs.lstat(to).catch(ignoreMissing))) await fs.copyFile(from, to)
  }
}

function ignoreMissing(error: unknown): undefined {
  if (!isMissing(error)) throw error
}

/** The assistant is there before the first model is connected; then it takes the one that chats take. */
export function giveAssistantFirstModel(modelId: string | null): void {
  if (!modelId) return
  const db = application.get('DbService').getDb()
  const assistant = agentService.findBuiltinAgentByRoleTx(db, ASSISTANT)
  const model = modelService.findByIdTx(db, modelId)
  if (assistant && !assistant.model && model && isGatewayRoutableModel(model)) {
    agentService.updateAgent(assistant.id, { model: modelId })
  }
}

// ---- sessions with them -----------------------------------------------------------------------------------

/** A session in which the user tells the assistant what they think of the application. */
export async function createBuiltinAssistantFeedbackSession(): Promise<AgentSession> {
  const defaults = await loadBuiltinAssistantDefaults()
  const preferredModelId = application.get('PreferenceService').get('chat.default_model_id') ?? undefined
  const id = v4()
  const { agent, created } = application.get('DbService').withWriteTx((tx) => {
    const ensured = agentService.ensureBuiltinAgentTx(tx, {
      builtinRole: ASSISTANT,
      type: 'claude-code',
      ...defaults,
      preferredModelId,
    })
    const workspace = { type: 'system' as const }
    agentSessionService.createTx(tx, id, { agentId: ensured.agent.id, name: '', workspace })
    return ensured
  })
  if (created) agentService.emitAgentCreated(agent)
  notifyDataApiDataChange([{ endpoint: '/agent-sessions', kind: 'membership', entityIds: [id] }])
  return agentSessionService.getById(id)
}
