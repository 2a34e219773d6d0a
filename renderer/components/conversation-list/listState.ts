/** What a list remembers for as long as it is shown. */
interface ListState {
  query: string
  filters: readonly string[]
  sort: string | null
  groupVisibleCounts: Readonly<Record<string, number>>
  /** Of groups and sections; unused where the page keeps them. */
  collapsedIds: readonly string[]
}

type ListAction =
  | { type: 'setQuery'; query: string }
  | { type: 'toggleFilter'; filterId: string }
  | { type: 'setSort'; sort: string | null }
  | { type: 'expandGroups'; groupIds: readonly string[] }
  | { type: 'collapseGroups'; groupIds: readonly string[]; defaultCount: number }
  | { type: 'resetGroupVisibleCounts'; groupIds: readonly string[]; defaultCount: number }
  | { type: 'showItems'; groupId: string; count: number }
  | {
      type: 'revealItem'
      clearQuery?: boolean
      clearFilters?: boolean
      groupIds: readonly string[]
      countedGroupId: string | null
      visibleCount?: number
    }

export const initialListState: ListState = {
  query: '',
  filters: [],
  sort: null,
  groupVisibleCounts: {},
  collapsedIds: [],
}

export const without = (ids: readonly string[], removed: readonly string[]): readonly string[] =>
  ids.some((id) => removed.includes(id)) ? ids.filter((id) => !removed.includes(id)) : ids

const withIds = (ids: readonly string[], added: readonly string[]): readonly string[] => [
  ...new Set([...ids, ...added]),
]

const withCount = (state: ListState, groupIds: readonly string[], count: number) => ({
  ...state.groupVisibleCounts,
  ...Object.fromEntries(groupIds.map((id) => [id, count])),
})

export function reduceList(state: ListState, action: ListAction): ListState {
  switch (action.type) {
    case 'setQuery':
      return { ...state, query: action.query }
    case 'setSort':
      return { ...state, sort: action.sort }
    case 'toggleFilter': {
      const { filterId } = action
      const isActive = state.filters.includes(filterId)
      return {
        ...state,
        filters: isActive ? without(state.filters, [filterId]) : [...state.filters, filterId],
      }
    }
    case 'expandGroups':
      return { ...state, collapsedIds: without(state.collapsedIds, action.groupIds) }
    case 'collapseGroups':
      return {
        ...state,
        collapsedIds: withIds(state.collapsedIds, action.groupIds),
        groupVisibleCounts: withCount(state, action.groupIds, action.defaultCount),
      }
    case 'resetGroupVisibleCounts':
      return { ...state, groupVisibleCounts: withCount(state, action.groupIds, action.defaultCount) }
    case 'showItems':
      return { ...state, groupVisibleCounts: withCount(state, [action.groupId], action.count) }
    case 'revealItem': {
      const { clearQuery, clearFilters, groupIds, countedGroupId, visibleCount } = action
      return {
        ...state,
        query: clearQuery ? '' : state.query,
        filters: clearFilters ? [] : state.filters,
        collapsedIds: without(state.collapsedIds, groupIds),
        groupVisibleCounts:
          countedGroupId !== null && visibleCount !== undefined
            ? withCount(state, [countedGroupId], visibleCount)
            : state.groupVisibleCounts,
      }
    }
  }
}
