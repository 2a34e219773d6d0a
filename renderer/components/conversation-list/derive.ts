import { foldText } from '@shared/utils/foldText'
import type { ReactNode } from 'react'

import type { GroupEntry } from '../grouped-list'

export interface ResourceGroup {
  id: string
  /** Without a text the group has no header. */
  label: string
  count?: number
}
export type ResourceSection = ResourceGroup
/** A group that is there even when it is empty. */
export interface ResourceGroupSeed extends ResourceGroup {
  section?: ResourceSection
}

export type GroupResolver<Item> = (item: Item) => ResourceGroup | null | undefined

export interface FilterOption<Item> {
  id: string
  label: ReactNode
  predicate: (item: Item) => boolean
}
export interface SortOption<Item> {
  id: string
  label: ReactNode
  comparator: (a: Item, b: Item) => number
}

export interface ViewGroup<Item> {
  group: ResourceGroup
  allItems: readonly Item[]
  /** Those that are shown. */
  items: readonly Item[]
  totalCount: number
  visibleCount: number
  hasMore: boolean
  canCollapseToDefault: boolean
  collapsed: boolean
}
interface ViewSection<Item> {
  section: ResourceSection
  groups: readonly ViewGroup<Item>[]
  allItems: readonly Item[]
  totalCount: number
  collapsed: boolean
}
export interface ResourceListView<Item> {
  items: readonly Item[]
  groups: readonly ViewGroup<Item>[]
  sections: readonly ViewSection<Item>[]
}

const FALLBACK_GROUP: ResourceGroup = { id: 'ungrouped', label: '' }
const FALLBACK_SECTION: ResourceSection = { id: 'unsectioned', label: '' }

// ---- which items, in which order ------------------------------------------------------------------------------

export function deriveResourceListItems<Item>({
  items,
  query,
  getItemLabel,
  filters,
  filterById,
  sortId,
  sortById,
}: {
  items: readonly Item[]
  query: string
  getItemLabel: (item: Item) => string
  filters: readonly string[]
  filterById: ReadonlyMap<string, FilterOption<Item>>
  sortId: string | null
  sortById: ReadonlyMap<string, SortOption<Item>>
}): Item[] {
  const text = foldText(query.trim())
  const active = filters.flatMap((id) => filterById.get(id) ?? [])
  const found = items.filter(
    (item) =>
      (!text || foldText(getItemLabel(item)).includes(text)) &&
      active.every(({ predicate }) => predicate(item)),
  )
  const sort = sortId === null ? undefined : sortById.get(sortId)
  return sort ? found.toSorted(sort.comparator) : found
}

// ---- groups and sections --------------------------------------------------------------------------------------

interface GroupState<Item> {
  items: readonly Item[]
  groupBy?: GroupResolver<Item>
  groupSeeds?: readonly ResourceGroupSeed[]
  /** Of groups and sections. */
  collapsedIds: readonly string[]
  groupVisibleCounts: Readonly<Record<string, number>>
  defaultGroupVisibleCount: number
}

/** The seeds first, then the groups as their first items come. */
export function buildResourceListGroups<Item>({
  items,
  groupBy,
  groupSeeds = [],
  collapsedIds,
  groupVisibleCounts,
  defaultGroupVisibleCount,
}: GroupState<Item>): ViewGroup<Item>[] {
  if (!groupBy) {
    const group = { id: 'all', label: '', count: items.length }
    const { length } = items
    const flags = { hasMore: false, canCollapseToDefault: false, collapsed: false }
    return [{ group, allItems: items, items, totalCount: length, visibleCount: length, ...flags }]
  }
  const entries = new Map<string, { group: ResourceGroup; items: Item[] }>()
  const entryOf = (group: ResourceGroup) => {
    const entry = entries.get(group.id) ?? { group, items: [] }
    entries.set(group.id, entry)
    return entry
  }
  for (const { section: _, ...group } of groupSeeds) entryOf(group)
  for (const item of items) entryOf(groupBy(item) ?? FALLBACK_GROUP).items.push(item)

  const collapsedSet = new Set(collapsedIds)
  return [...entries.values()].map(({ group, items: allItems }) => {
    const totalCount = allItems.length
    const collapsed = group.label !== '' && collapsedSet.has(group.id)
    const visibleCount = Math.min(groupVisibleCounts[group.id] ?? defaultGroupVisibleCount, totalCount)
    return {
      group: { ...group, count: group.count ?? totalCount },
      allItems,
      items: collapsed ? [] : visibleCount === totalCount ? allItems : allItems.slice(0, visibleCount),
      totalCount,
      visibleCount: collapsed ? 0 : visibleCount,
      hasMore: !collapsed && visibleCount < totalCount,
      canCollapseToDefault: !collapsed && totalCount > defaultGroupVisibleCount && visibleCount >= totalCount,
      collapsed,
    }
  })
}

export function buildResourceListSections<Item>({
  sectionBy,
  ...state
}: GroupState<Item> & { sectionBy?: GroupResolver<Item> }): ViewSection<Item>[] {
  if (!sectionBy) return []
  const entries = new Map<string, { section: ResourceSection; items: Item[]; seeds: ResourceGroupSeed[] }>()
  const entryOf = (section: ResourceSection = FALLBACK_SECTION) => {
    const entry = entries.get(section.id) ?? { section, items: [], seeds: [] }
    entries.set(section.id, entry)
    return entry
  }
  for (const item of state.items) entryOf(sectionBy(item) ?? undefined).items.push(item)
  for (const seed of state.groupSeeds ?? []) entryOf(seed.section).seeds.push(seed)

  const hasHeaders = entries.size > 1
  return [...entries.values()].map(({ section, items, seeds }) => {
    const collapsed = hasHeaders && section.label !== '' && state.collapsedIds.includes(section.id)
    const groups = buildResourceListGroups({ ...state, items, groupSeeds: seeds })
    const empty = { items: [], visibleCount: 0, hasMore: false, canCollapseToDefault: false }
    return {
      section: { ...section, count: section.count ?? items.length },
      groups: collapsed ? groups.map((group) => ({ ...group, ...empty })) : groups,
      allItems: items,
      totalCount: items.length,
      collapsed,
    }
  })
}

/** A section as the UI service takes it: its header reads its state as that of a group. */
export const buildSectionStateGroups = <Item>(sections: readonly ViewSection<Item>[]): ViewGroup<Item>[] =>
  sections.map(({ section, groups, allItems, totalCount, collapsed }) => ({
    group: section,
    allItems,
    items: collapsed ? [] : groups.flatMap(({ items }) => items),
    totalCount,
    visibleCount: collapsed ? 0 : groups.reduce((sum, { visibleCount }) => sum + visibleCount, 0),
    hasMore: false,
    canCollapseToDefault: false,
    collapsed,
  }))

// ---- leading somebody to an item ------------------------------------------------------------------------------

interface RevealTarget {
  targetGroupId: string | null
  targetSectionId: string | null
  /** How many items the group must show; absent when it shows enough. */
  visibleCount?: number
}

/** Null when the item isn't in the list. */
export function findResourceListRevealTarget<Item>({
  itemId,
  items,
  getItemId,
  groupBy,
  sectionBy,
  groupVisibleCounts,
  defaultGroupVisibleCount,
}: {
  itemId: string
  items: readonly Item[]
  getItemId: (item: Item) => string
  groupBy?: GroupResolver<Item>
  sectionBy?: GroupResolver<Item>
  groupVisibleCounts: Readonly<Record<string, number>>
  defaultGroupVisibleCount: number
}): RevealTarget | null {
  const target = items.find((item) => getItemId(item) === itemId)
  if (target === undefined) return null
  const sectionIdOf = (item: Item) => (sectionBy ? (sectionBy(item) ?? FALLBACK_SECTION).id : null)
  const targetSectionId = sectionIdOf(target)
  if (!groupBy) return { targetGroupId: null, targetSectionId }
  const groupIdOf = (item: Item) => (groupBy(item) ?? FALLBACK_GROUP).id
  const targetGroupId = groupIdOf(target)
  // A group of the same name in another section counts for itself.
  const members = items.filter(
    (item) => groupIdOf(item) === targetGroupId && sectionIdOf(item) === targetSectionId,
  )
  const needed = members.indexOf(target) + 1
  const shown = groupVisibleCounts[targetGroupId] ?? defaultGroupVisibleCount
  return { targetGroupId, targetSectionId, ...(needed > shown && { visibleCount: needed }) }
}

// ---- rows -----------------------------------------------------------------------------------------------------

export interface VirtualItem<Item> {
  group: ResourceGroup
  groupCollapsed: boolean
  item: Item
  itemIndex: number
}
export type VirtualHeader =
  | { type: 'group'; group: ResourceGroup }
  | { type: 'section'; section: ResourceSection }
export interface VirtualFooter {
  group: ResourceGroup
  groupCollapsed: boolean
  groupId: string
}
/** Two sections may hold a group of the same id; drops must not mix them up. */
export type BoundedGroup = ResourceGroup & { __resourceListBoundaryId?: string }
export type VirtualGroup<Item> = GroupEntry<BoundedGroup, VirtualItem<Item>, VirtualHeader, VirtualFooter>

export function buildVirtualGroups<Item>({
  groups,
  sections,
}: Pick<ResourceListView<Item>, 'groups' | 'sections'>): VirtualGroup<Item>[] {
  let itemIndex = 0
  const toVirtual = (view: ViewGroup<Item>, sectionId?: string): VirtualGroup<Item> => {
    const { group, items, collapsed: groupCollapsed, hasMore, canCollapseToDefault } = view
    const bounded = sectionId === undefined ? group : { ...group, __resourceListBoundaryId: sectionId }
    return {
      group: bounded,
      ...(group.label !== '' && { header: { type: 'group', group } as const }),
      items: items.map((item) => ({ group, groupCollapsed, item, itemIndex: itemIndex++ })),
      ...((hasMore || canCollapseToDefault) && { footer: { group, groupCollapsed, groupId: group.id } }),
    }
  }
  if (!sections.length) return groups.map((group) => toVirtual(group))
  const hasHeaders = sections.length > 1
  return sections.flatMap(({ section, groups: own, collapsed }) => [
    ...(hasHeaders ? [{ group: section, header: { type: 'section', section } as const, items: [] }] : []),
    ...(collapsed ? [] : own.map((group) => toVirtual(group, hasHeaders ? section.id : undefined))),
  ])
}
