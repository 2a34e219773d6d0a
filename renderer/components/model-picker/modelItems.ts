import {
  getSearchMatchScore,
  isNarrowerSearch,
  type Model,
  type SearchField,
  type UniqueModelId,
} from '@shared/data/model'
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
export const prepareSearch = (entries: Iterable<Pick<ModelCandidate, 'fields'>>): (() => void) =>
  goWhileIdle(readFields(entries))

/** Looks for each first letter, too: it meets all models, and what is typed after it only those that are left. */
export const prepareFirstLetters = (groups: readonly ModelGroup[]): (() => void) =>
  goWhileIdle(findFirstLetters(groups))

function goWhileIdle(steps: Iterator<unknown>): () => void {
  const goOn = (deadline: IdleDeadline) => {
    while (deadline.timeRemaining() > 1) if (steps.next().done) return
    waiting = requestIdleCallback(goOn)
  }
  let waiting = requestIdleCallback(goOn)
  return () => cancelIdleCallback(waiting)
}

function* readFields(entries: Iterable<Pick<ModelCandidate, 'fields'>>) {
  for (const { fields } of entries) yield getSearchMatchScore('a', fields)
}

function* findFirstLetters(groups: readonly ModelGroup[]) {
  for (const { items } of groups) yield* readFields(items)
  const finds = new Map<string, Find>()
  firstFinds.set(groups, finds)
  for (const letter of 'abcdefghijklmnopqrstuvwxyz0123456789')
    yield finds.set(letter, findInGroups(groups, letter))
}

export interface ModelGroup {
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

/** All groups in one list, as far as they match. In a group of a provider the best matches of a search come first. */
export function buildModelList(groups: readonly ModelGroup[], search: string): readonly ModelListItem[] {
  if (!search.trim()) return listGroups(groups)
  const find = firstFinds.get(groups)?.get(search) ?? findInGroups(groups, search)
  latestFinds.set(groups, find)
  return find.list
}

const listGroups = (groups: readonly ModelGroup[]): ModelListItem[] =>
  groups.flatMap(({ header, items }) => (items.length > 0 ? [header, ...items] : []))

interface Find {
  search: string
  /** In the order of the groups. Whoever types on looks for more among these alone. */
  left: readonly ModelGroup[]
  list: readonly ModelListItem[]
}

const firstFinds = new WeakMap<readonly ModelGroup[], Map<string, Find>>()
const latestFinds = new WeakMap<readonly ModelGroup[], Find>()

function findInGroups(groups: readonly ModelGroup[], search: string): Find {
  const earlier = [latestFinds.get(groups), firstFinds.get(groups)?.get(search.charAt(0))]
  const wider = earlier.find((find) => find && isNarrowerSearch(search, find.search))
  const scores = new Map<ModelItem, number>()
  const left = (wider?.left ?? groups).map(({ header, items }) => ({
    header,
    items: items.filter((item) => {
      const score = getSearchMatchScore(search, item.fields)
      if (score !== null) scores.set(item, score)
      return score !== null
    }),
  }))
  const sorted = left.map(({ header, items }) => ({
    header,
    items:
      header.groupKind === 'provider' ? items.toSorted((a, b) => scores.get(a)! - scores.get(b)!) : items,
  }))
  return { search, left, list: listGroups(sorted) }
}
