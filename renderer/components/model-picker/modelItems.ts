import type { Model, SearchField, UniqueModelId } from '@shared/data/model'
import type { Provider } from '@shared/data/provider'

export interface ModelGroupHeader {
  type: 'group'
  key: string
  groupKind: 'pinned' | 'provider'
  provider?: Provider
  title: string
  canNavigateToSettings: boolean
}

export interface ModelItem {
  type: 'model'
  /** A pinned model stands in two groups, under two keys. */
  key: string
  modelId: UniqueModelId
  model: Model
  provider: Provider
  providerName: string
  isPinned: boolean
  isInPinnedGroup: boolean
  fields: readonly SearchField[]
}

type ModelListItem = ModelGroupHeader | ModelItem

/** A model that can be chosen, with what a search looks at. */
export interface ModelCandidate {
  model: Model
  provider: Provider
  providerName: string
  fields: readonly SearchField[]
}

const getProviderSearchFields = (provider: Provider, displayName: string): SearchField[] =>
  [provider.name, provider.id, provider.presetProviderId, displayName].map((value) => ({
    value,
    weight: 2,
    allowAbbreviation: false,
  }))

const getModelSearchFields = (model: Model): SearchField[] =>
  [model.name, model.apiModelId, model.id].map((value, index) => ({
    value,
    weight: Math.min(index, 1),
    allowAbbreviation: true,
  }))

/** The named providers first, in that order; the others follow in their own. */
export function sortProvidersByPriority<P extends Pick<Provider, 'id'>>(
  providers: readonly P[],
  priorityIds: readonly string[] = [],
): readonly P[] {
  if (priorityIds.length === 0) return providers
  const first = new Set(priorityIds)
  const byId = new Map(providers.map((provider) => [provider.id, provider]))
  return [...[...first].flatMap((id) => byId.get(id) ?? []), ...providers.filter(({ id }) => !first.has(id))]
}

/** The models that can be chosen, provider after provider. */
export function collectCandidates(
  models: readonly Model[],
  providers: readonly Provider[],
  nameOf: (provider: Provider) => string,
): ModelCandidate[] {
  const modelsOf = Map.groupBy(models, ({ providerId }) => providerId)
  return providers.flatMap((provider) => {
    const providerName = nameOf(provider)
    const shared = getProviderSearchFields(provider, providerName)
    return (modelsOf.get(provider.id) ?? []).map((model) => ({
      model,
      provider,
      providerName,
      fields: [...getModelSearchFields(model), ...shared],
    }))
  })
}

interface ModelGroup {
  header: ModelGroupHeader
  items: readonly ModelItem[]
}

/** Pinned models, then a group a provider. A search takes of these, so that its rows know what hasn't changed. */
export function groupModels(
  candidates: readonly ModelCandidate[],
  pinnedIds: readonly string[],
): readonly ModelGroup[] {
  const pinned = new Set(pinnedIds)
  const toItem = (candidate: ModelCandidate, isInPinnedGroup: boolean): ModelItem => ({
    ...candidate,
    type: 'model',
    key: `${isInPinnedGroup ? 'pinned' : 'provider'}:${candidate.model.id}`,
    modelId: candidate.model.id,
    isPinned: pinned.has(candidate.model.id),
    isInPinnedGroup,
  })

  const byId = new Map(candidates.map((candidate) => [candidate.model.id as string, candidate]))
  const pinnedItems = pinnedIds.flatMap((id) => {
    const candidate = byId.get(id)
    return candidate ? [toItem(candidate, true)] : []
  })
  const pinnedGroup: ModelGroup = {
    header: { type: 'group', key: 'pinned', groupKind: 'pinned', title: '', canNavigateToSettings: false },
    items: pinnedItems,
  }
  const byProvider = Map.groupBy(candidates, ({ provider }) => provider)
  const groups = [...byProvider].map(([provider, members]): ModelGroup => ({
    header: {
      type: 'group',
      key: `provider:${provider.id}`,
      groupKind: 'provider',
      provider,
      title: members[0]!.providerName,
      canNavigateToSettings: true,
    },
    items: members.map((member) => toItem(member, false)),
  }))
  return [pinnedGroup, ...groups]
}

/** All groups in one list, as far as they match. In a group of a provider the best matches come first. */
export function buildModelList(
  groups: readonly ModelGroup[],
  matches: ReadonlyMap<ModelItem, number>,
): ModelListItem[] {
  return groups.flatMap(({ header, items }): ModelListItem[] => {
    const found = items.filter((item) => matches.has(item))
    if (header.groupKind === 'provider') found.sort((a, b) => matches.get(a)! - matches.get(b)!)
    return found.length > 0 ? [header, ...found] : []
  })
}
