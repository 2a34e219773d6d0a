import type { Assistant, AssistantSettings, UpdateAssistant } from '@shared/data/assistant'

import { pickChanged } from '../pickChanged'

/** What can be edited of an assistant. */
const FIELDS = [
  'name',
  'emoji',
  'description',
  'modelId',
  'groupId',
  'prompt',
  'knowledgeBaseIds',
  'mcpServerIds',
  'settings',
] as const satisfies readonly (keyof Assistant)[]
export type AssistantValues = Pick<Assistant, (typeof FIELDS)[number]>

export const valuesOfAssistant = (assistant: Assistant): AssistantValues =>
  Object.fromEntries(FIELDS.map((field) => [field, assistant[field]])) as AssistantValues

/** Only what differs, so that what others change meanwhile stays. A blank name doesn't count. */
export function diffAssistant(stored: AssistantValues, values: AssistantValues): UpdateAssistant | null {
  const next = { ...values, name: values.name.trim() || stored.name }
  const { settings, ...patch } = pickChanged(stored, next)
  const changes: UpdateAssistant = patch
  if (settings) changes.settings = pickChanged<AssistantSettings>(stored.settings, settings)
  return Object.keys(changes).length > 0 ? changes : null
}
