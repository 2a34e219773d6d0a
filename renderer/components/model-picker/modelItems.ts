import { getSearchMatchScore, type Model, type SearchField, type UniqueModelId } from '@shared/data/model'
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
}

export type ModelListItem = ModelGroupHeader | ModelItem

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

/**
 * A search takes each name apart when it first meets it. With thousands of them the first letter would come late, so this
 * is done while nobody waits. Gives back what ends it.
 */
export function prepareSearch(candidates: readonly ModelCandidate[]): () => void {
  let next = 0
  const goOn = (deadline: IdleDeadline) => {
    while (next < candidates.length && deadline.timeRemaining() > 1) {
      getSearchMatchScore('a', candidates[next]!.fields)
      next += 1
    }
    if (next < candidates.length) waiting = requestIdleCallback(goOn)
  }
  let waiting = requestIdleCallback(goOn)
  return () => cancelIdleCallback(waiting)
}

/** Pinned models, then a group a provider; in a group the best matches of a search come first. */
export function buildModelList(
  candidates: readonly ModelCandidate[],
  pinnedIds: readonly string[],
  search: string,
): ModelListItem[] {
  const found = candidates.flatMap((candidate) => {
    const score = getSearchMatchScore(search, candidate.fields)
    return score === null ? [] : [{ candidate, score }]
  })
  const pinned = new Set(pinnedIds)
  const toItem = (
    { model, provider, providerName }: ModelCandidate,
    isInPinnedGroup: boolean,
  ): ModelItem => ({
    type: 'model',
    key: `${isInPinnedGroup ? 'pinned' : 'provider'}:${model.id}`,
    modelId: model.id,
    model,
    provider,
    providerName,
    isPinned: pinned.has(model.id),
    isInPinnedGroup,
  })

  const items: ModelListItem[] = []
  const byId = new Map(found.map(({ candidate }) => [candidate.model.id as string, candidate]))
  const pinnedItems = pinnedIds.flatMap((id) => {
    const candidate = byId.get(id)
    return candidate ? [toItem(candidate, true)] : []
  })
  if (pinnedItems.length > 0) {
    items.push({ type: 'group', key: 'pinned', groupKind: 'pinned', title: '', canNavigateToSettings: false })
    items.push(...pinnedItems)
  }
  for (const group of Map.groupBy(found, ({ candidate }) => candidate.provider).values()) {
    const { provider, providerName } = group[0]!.candidate
    const key = `provider:${provider.id}`
    items.push({
      type: 'group',
      key,
      groupKind: 'provider',
      provider,
      title: providerName,
      canNavigateToSettings: true,
    })
    const sorted = search.trim() ? group.toSorted((a, b) => a.score - b.score) : group
    items.push(...sorted.map(({ candidate }) => toItem(candidate, false)))
  }
  return items
}
