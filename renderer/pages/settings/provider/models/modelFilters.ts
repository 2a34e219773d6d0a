import {
  findMatches,
  getDefaultGroupName,
  isEmbeddingModel,
  isGenerateAudioModel,
  isGenerateImageModel,
  isGenerateVideoModel,
  isNonChatModel,
  isRerankModel,
  isSpeechToTextModel,
  isTextToSpeechModel,
  type Model,
  type SearchField,
} from '@shared/data/model'
import { onceForEach } from '@shared/utils/onceForEach'
import {
  ArrowUpDownIcon,
  AudioLinesIcon,
  BoxesIcon,
  ImageIcon,
  type LucideIcon,
  MessageSquareTextIcon,
  MicIcon,
  SpeechIcon,
  VideoIcon,
} from 'lucide-react'

/** How a provider's models are searched, told apart and put into groups. */

interface TypeFilter {
  icon: LucideIcon
  labelKey: string
  matches: (model: Model) => boolean
}

const typeFilters = {
  text: {
    icon: MessageSquareTextIcon,
    labelKey: 'models.type.text',
    matches: (model) => !isNonChatModel(model),
  },
  image: { icon: ImageIcon, labelKey: 'models.type.image', matches: isGenerateImageModel },
  embedding: { icon: BoxesIcon, labelKey: 'models.type.embedding', matches: isEmbeddingModel },
  rerank: { icon: ArrowUpDownIcon, labelKey: 'models.type.rerank', matches: isRerankModel },
  audio: {
    icon: AudioLinesIcon,
    labelKey: 'models.type.audio',
    matches: (model) => isGenerateAudioModel(model) && !isTextToSpeechModel(model),
  },
  video: { icon: VideoIcon, labelKey: 'models.type.video', matches: isGenerateVideoModel },
  speech: { icon: SpeechIcon, labelKey: 'models.type.speech', matches: isTextToSpeechModel },
  transcription: { icon: MicIcon, labelKey: 'models.type.transcription', matches: isSpeechToTextModel },
} satisfies Record<string, TypeFilter>

type ModelTypeFilter = keyof typeof typeFilters
export type ModelCapabilityFilter = 'all' | ModelTypeFilter

export const MODEL_TYPE_FILTERS = Object.keys(typeFilters) as ModelTypeFilter[]
const MODEL_LIST_CAPABILITY_FILTERS: readonly ModelCapabilityFilter[] = ['all', ...MODEL_TYPE_FILTERS]
export const getTypeFilterLook = (filter: ModelTypeFilter): Omit<TypeFilter, 'matches'> => typeFilters[filter]

const getTypes = onceForEach((model: Model) =>
  MODEL_TYPE_FILTERS.filter((filter) => typeFilters[filter].matches(model)),
)

export const getSearchFields = onceForEach((model: Model): SearchField[] => [
  { value: model.name, weight: 0, allowAbbreviation: true },
  { value: model.apiModelId, weight: 1, allowAbbreviation: true },
  { value: model.id, weight: 1, allowAbbreviation: true },
  { value: model.group, weight: 2, allowAbbreviation: true },
  { value: model.description, weight: 30, allowAbbreviation: false },
])

/** The best matches first. */
export function filterProviderSettingModelsByKeywords(
  keywords: string,
  models: readonly Model[],
): readonly Model[] {
  const found = [...findMatches(models, getSearchFields, keywords)]
  return found.sort(([, a], [, b]) => a - b).map(([model]) => model)
}

export function applyModelFilters(
  models: readonly Model[],
  searchText: string,
  filter: ModelCapabilityFilter,
): readonly Model[] {
  const found = filterProviderSettingModelsByKeywords(searchText, models)
  return filter === 'all' ? found : found.filter((model) => getTypes(model).includes(filter))
}

export type ModelTypeCounts = Record<ModelCapabilityFilter, number>

/** One model may count under several types. */
export function getCapabilityModelCounts(models: readonly Model[]): ModelTypeCounts {
  const counts = Object.fromEntries(MODEL_LIST_CAPABILITY_FILTERS.map((filter) => [filter, 0]))
  for (const model of models) for (const type of getTypes(model)) counts[type]! += 1
  return { ...(counts as ModelTypeCounts), all: models.length }
}

/** Names that several models of the provider have: their rows show the id, too. */
const getDuplicateProviderSettingModelNames = onceForEach((models: readonly Model[]): ReadonlySet<string> => {
  const byName = Map.groupBy(models, ({ name }) => name)
  return new Set([...byName].flatMap(([name, same]) => (same.length > 1 ? name : [])))
})

interface ListInput<Status extends { model: Model }> {
  models: readonly Model[]
  searchText: string
  selectedCapabilityFilter: ModelCapabilityFilter
  modelStatuses?: readonly Status[]
}

export function calculateModelListDerivedState<Status extends { model: Model }>({
  models,
  searchText,
  selectedCapabilityFilter,
  modelStatuses = [],
}: ListInput<Status>) {
  const found = filterProviderSettingModelsByKeywords(searchText, models)
  const filteredModels = applyModelFilters(found, '', selectedCapabilityFilter)
  return {
    filteredModels,
    capabilityOptions: MODEL_LIST_CAPABILITY_FILTERS,
    // They follow the search, and not the chosen type.
    capabilityModelCounts: getCapabilityModelCounts(found),
    duplicateModelNames: getDuplicateProviderSettingModelNames(models),
    modelCount: filteredModels.length,
    hasVisibleModels: filteredModels.length > 0,
    hasNoModels: models.length === 0,
    modelStatusMap: new Map(modelStatuses.map((status) => [status.model.id, status])),
  }
}

// ---- groups ---------------------------------------------------------------------------------------------

export const UNGROUPED_MODEL_GROUP_KEY = 'ungrouped'

/** "gpt-4o" of "gpt-4o-mini"; nothing for an id of one piece. */
const getModelIdGroupName = onceForEach(({ apiModelId, providerId }: Model) => {
  const group = getDefaultGroupName(apiModelId, providerId)
  return group && group !== apiModelId.toLowerCase() ? group : undefined
})

function normalizeModelGroupName(group: string | undefined, fallback?: string): string {
  const names = [group, fallback].map((name) => name?.trim() ?? '')
  return names.find((name) => name && name.toLowerCase() !== 'undefined') ?? UNGROUPED_MODEL_GROUP_KEY
}

/** By the group that their id tells or, when preferred, the one that the user gave them. */
export function groupModels(
  models: readonly Model[],
  preserveGroupOrder = false,
  { preferModelGroup = false }: { preferModelGroup?: boolean } = {},
): Record<string, Model[]> {
  const groups = Map.groupBy(models, (model) => {
    const inferred = getModelIdGroupName(model)
    const stored = model.group
    const isLegacyProviderGroup = inferred !== undefined && stored?.trim() === model.providerId
    const prefersStored = preferModelGroup && !isLegacyProviderGroup
    const [preferred, other] = prefersStored ? [stored, inferred] : [inferred, stored]
    return normalizeModelGroupName(preferred, other ?? model.providerId)
  })
  const entries = [...groups]
  return Object.fromEntries(
    preserveGroupOrder ? entries : entries.toSorted(([a], [b]) => (a < b ? -1 : a > b ? 1 : 0)),
  )
}
