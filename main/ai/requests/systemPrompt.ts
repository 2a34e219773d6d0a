import type { ToolSet } from 'ai'
import os from 'node:os'

import { describeMoment, fillPromptVariables, type PromptVariable } from '@shared/ai/promptVariables'
import type { Assistant } from '@shared/data/assistant'
import type { Model } from '@shared/data/model'

import { application } from '../../core/application'
import { getAppLanguage } from '../../core/i18n'
import { loggerService } from '../../core/logger'
import { escapeAttribute } from './markup'

const logger = loggerService.withContext('SystemPrompt')

interface SystemPromptInput {
  assistant?: Pick<Assistant, 'prompt'>
  model: Pick<Model, 'name'>
  tools?: ToolSet
  /** Tools that the model finds only by looking for them. */
  deferredEntries?: readonly { namespace: string }[]
  hasCitableTools?: boolean
}

const CITATIONS_SYSTEM_PROMPT = `Results of web searches, web pages and knowledge bases come with an id. When you use what such a result says, put [cite:ID] with its exact id right after the statement; several sources follow one another, like [cite:3f2a1b9c-1][cite:3f2a1b9c-4]. Never invent an id, and add no list of sources at the end.`

/** What the model is told before the conversation; nothing when there is nothing to tell. */
export function assembleSystemPrompt({
  assistant,
  model,
  tools = {},
  deferredEntries,
  hasCitableTools = false,
}: SystemPromptInput): string | undefined {
  const sections = [
    assistant?.prompt ? replacePromptVariables(assistant.prompt, model.name) : '',
    'tool_search' in tools ? getDeferredToolsSystemPrompt(deferredEntries) : '',
    hasCitableTools ? CITATIONS_SYSTEM_PROMPT : '',
  ].filter(Boolean)
  return sections.length > 0 ? sections.join('\n\n') : undefined
}

function replacePromptVariables(prompt: string, modelName?: string): string {
  const moment = describeMoment(new Date())
  const values: Record<PromptVariable, () => string> = {
    date: () => moment.date,
    time: () => moment.time,
    datetime: () => moment.datetime,
    username: () => application.get('PreferenceService').get('app.user.name') || 'Unknown Username',
    system: () => os.platform(),
    language: getAppLanguage,
    arch: () => os.arch(),
    model_name: () => modelName || 'Unknown Model',
  }
  return fillPromptVariables(prompt, (variable) => {
    try {
      return values[variable]()
    } catch (error) {
      logger.error(`Failed to resolve {{${variable}}}`, error)
      return FALLBACKS[variable] ?? ''
    }
  })
}

const FALLBACKS: Partial<Record<PromptVariable, string>> = {
  username: 'Unknown Username',
  system: 'Unknown System',
  language: 'Unknown System Language',
  arch: 'Unknown Architecture',
}

const DEFERRED_TOOLS_HEADER = `<deferred-tools>
More tools are available than you see. Look for them with tool_search before you say that something can't be done.`

function getDeferredToolsSystemPrompt(entries: readonly { namespace: string }[] = []): string {
  const namespaces = [...Map.groupBy(entries, (entry) => entry.namespace)].sort(([a], [b]) =>
    a.localeCompare(b),
  )
  // The names of tool servers come from outside.
  const lines = namespaces.map(
    ([name, { length }]) => `  <namespace name="${escapeAttribute(name)}" count="${length}"/>`,
  )
  return [
    DEFERRED_TOOLS_HEADER,
    ...(lines.length > 0 ? ['', '<namespaces>', ...lines, '</namespaces>'] : []),
    '</deferred-tools>',
  ].join('\n')
}
