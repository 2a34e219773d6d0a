import type { CreateAssistant } from '@shared/data/assistant'
import { matchLanguage } from '@shared/data/preference/languages'
import { z } from 'zod'

import { matches } from '../matches'

const PresetSchema = z.object({
  /** Unlike any other of its catalog. */
  name: z.string(),
  emoji: z.string().default(''),
  description: z.string().default(''),
  prompt: z.string().default(''),
  group: z.array(z.string()),
})
export type AssistantPreset = z.infer<typeof PresetSchema>

export async function loadAssistantPresets(
  resourcesPath: string,
  language: string,
): Promise<AssistantPreset[]> {
  const name = `assistant-presets/${matchLanguage(language)}.json`
  const file = await window.api.fs.read(`${resourcesPath}/${name}`, 'utf8')
  return z.array(PresetSchema).parse(JSON.parse(file))
}

/** The tab of the assistants that the user has already. */
export const ASSISTANT_CATALOG_MY_TAB = '__mine__'
/** The tab of all presets. */
const ALL_TAB = '__all__'

interface AssistantCatalogTab {
  id: string
  label: string
  count: number
}

/** The groups stand in the order of the catalog. */
export function buildAssistantCatalogTabs(
  presets: readonly AssistantPreset[],
  mine: Omit<AssistantCatalogTab, 'id'>,
  allLabel: string,
): AssistantCatalogTab[] {
  const counts = new Map<string, number>()
  for (const group of presets.flatMap((preset) => preset.group)) {
    counts.set(group, (counts.get(group) ?? 0) + 1)
  }
  return [
    { id: ASSISTANT_CATALOG_MY_TAB, ...mine },
    { id: ALL_TAB, label: allLabel, count: presets.length },
    ...[...counts].map(([group, count]) => ({ id: group, label: group, count })),
  ]
}
export const FIRST_TAB = ALL_TAB

export const filterAssistantCatalogPresets = (
  presets: readonly AssistantPreset[],
  tabId: string,
  search: string,
): AssistantPreset[] =>
  presets.filter(
    ({ group, name, description, prompt }) =>
      (tabId === ALL_TAB || group.includes(tabId)) && matches(search, name, description, prompt),
  )

/** Without a model, so that the user's own answers. */
export const toCreateAssistantDtoFromCatalogPreset = ({
  name,
  prompt,
  emoji,
  description,
}: AssistantPreset): CreateAssistant => ({
  name: name.trim(),
  prompt: prompt.trim(),
  ...(emoji.trim() && { emoji: emoji.trim() }),
  ...(description.trim() && { description: description.trim() }),
})
