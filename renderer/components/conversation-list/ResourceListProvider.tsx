import {
  type ReactNode,
  useCallback,
  useEffect,
  useId,
  useLayoutEffect,
  useMemo,
  useReducer,
  useRef,
  useState,
} from 'react'

import { useLatest } from '@renderer/hooks/useLatest'

import {
  ActionsContext,
  ControlsContext,
  InternalsContext,
  MetaContext,
  type ResourceListActions,
  type ResourceListMeta,
  type ResourceListStatus,
  type RevealRequest,
  SourceItemsContext,
  ViewContext,
  type ResourceListInternals,
  type ResourceListViewValue,
} from './context'
import {
  buildResourceListGroups,
  buildResourceListSections,
  buildSectionStateGroups,
  buildVirtualGroups,
  deriveResourceListItems,
  type FilterOption,
  findResourceListRevealTarget,
  type GroupResolver,
  type ResourceGroupSeed,
  type SortOption,
} from './derive'
import { initialListState, reduceList, without } from './listState'
import { ResourceListUiService } from './ResourceListUiService'

export interface ResourceListProviderProps<Item> extends Omit<
  ResourceListMeta,
  'filterOptions' | 'sortOptions'
> {
  items: readonly Item[]
  /** The resolvers must stay the same functions, or the list is derived again with every draw. */
  getItemId: (item: Item) => string
  /** What the search looks through, and what a rename begins with. */
  getItemLabel: (item: Item) => string
  groupBy?: GroupResolver<Item>
  sectionBy?: GroupResolver<Item>
  groupSeeds?: readonly ResourceGroupSeed[]
  filterOptions?: readonly FilterOption<Item>[]
  sortOptions?: readonly SortOption<Item>[]
  /** Groups with more items end in a row that shows the rest. Default: all are shown. */
  defaultGroupVisibleCount?: number
  selectedId?: string | null
  revealRequest?: RevealRequest
  status?: ResourceListStatus
  /** For a page that keeps which groups and sections are collapsed. */
  collapsedIds?: readonly string[]
  onCollapsedStateChange?: (collapsedIds: string[]) => void
  onSelectItem?: (itemId: string) => void
  /** With the new name; not called when it is empty or the old one. */
  onRename?: (itemId: string, name: string) => void
  onContextMenu?: (itemId: string) => void
  children: ReactNode
}

const NONE: never[] = []

/** Everything a list of topics, sessions or the like knows; its parts stand inside. */
export function ResourceListProvider<Item>(props: ResourceListProviderProps<Item>) {
  const { items, getItemId, getItemLabel, groupBy, sectionBy, groupSeeds = NONE } = props
  const { filterOptions = NONE, sortOptions = NONE, defaultGroupVisibleCount = Infinity } = props
  const { selectedId = null, revealRequest, status = 'ready', children } = props
  const [state, dispatch] = useReducer(reduceList, initialListState)
  const [ui] = useState(() => new ResourceListUiService({ selectedId }))
  const listId = useId()

  const { query, filters, sort, groupVisibleCounts } = state
  const collapsedIds = props.collapsedIds ?? state.collapsedIds
  const options = useMemo(
    () => ({
      filterById: new Map(filterOptions.map((option) => [option.id, option])),
      sortById: new Map(sortOptions.map((option) => [option.id, option])),
    }),
    [filterOptions, sortOptions],
  )

  const derivedItems = useMemo(
    () => deriveResourceListItems({ items, query, filters, sortId: sort, getItemLabel, ...options }),
    [items, query, filters, sort, getItemLabel, options],
  )
  const view = useMemo(() => {
    const grouping = {
      items: derivedItems,
      groupBy,
      // What is empty by nature would only stand between what was found, which shows in folded groups, too.
      groupSeeds: query.trim() ? NONE : groupSeeds,
      collapsedIds: query.trim() ? NONE : collapsedIds,
      groupVisibleCounts,
      defaultGroupVisibleCount,
    }
    const sections = buildResourceListSections({ ...grouping, sectionBy })
    const groups = sections.length
      ? sections.flatMap((section) => section.groups)
      : buildResourceListGroups(grouping)
    return { items: derivedItems, groups, sections, virtualGroups: buildVirtualGroups({ groups, sections }) }
  }, [
    derivedItems,
    groupBy,
    sectionBy,
    groupSeeds,
    query,
    collapsedIds,
    groupVisibleCounts,
    defaultGroupVisibleCount,
  ])

  useLayoutEffect(() => {
    ui.setViewGroups([...view.groups, ...buildSectionStateGroups(view.sections)], getItemId)
  }, [ui, view, getItemId])
  useLayoutEffect(() => ui.setSelectedId(selectedId), [ui, selectedId])
  /** Where the chosen item stands; undefined while it is not listed. */
  const selectedPlace = useMemo(() => {
    const item = view.items.find((candidate) => getItemId(candidate) === selectedId)
    return item && (groupBy?.(item)?.id ?? '')
  }, [view, selectedId, getItemId, groupBy])
  const isSearching = query.trim() !== ''
  const hasRows = status !== 'loading'
  useEffect(() => {
    if (hasRows && selectedId !== null && selectedPlace !== undefined && !isSearching) ui.scrollTo(selectedId)
  }, [ui, hasRows, selectedId, selectedPlace, isSearching])

  const latest = useLatest({ props, view, collapsedIds, isSearching, defaultGroupVisibleCount })
  const actions = useMemo<ResourceListActions>(() => {
    const report = (ids: readonly string[]) => latest.current.props.onCollapsedStateChange?.([...ids])
    const isControlled = () => latest.current.props.collapsedIds !== undefined
    const focusItem = (itemId: string) => {
      ui.setActiveId(itemId)
      ui.scrollTo(itemId)
      const row = document.getElementById(`${listId}-${itemId}`)
      if (row) row.focus({ preventScroll: true })
      else ui.requestFocus(itemId)
    }
    const collapseGroups = (groupIds: readonly string[]) => {
      const { collapsedIds: current, defaultGroupVisibleCount: defaultCount } = latest.current
      const type = isControlled() ? 'resetGroupVisibleCounts' : 'collapseGroups'
      dispatch({ type, groupIds, defaultCount })
      if (isControlled()) report([...new Set([...current, ...groupIds])])
    }
    const expandGroups = (groupIds: readonly string[]) => {
      if (isControlled()) report(without(latest.current.collapsedIds, groupIds))
      else dispatch({ type: 'expandGroups', groupIds })
    }
    return {
      setQuery: (text) => dispatch({ type: 'setQuery', query: text }),
      toggleFilter: (filterId) => dispatch({ type: 'toggleFilter', filterId }),
      setSort: (sortId) => dispatch({ type: 'setSort', sort: sortId }),
      selectItem(itemId) {
        ui.setActiveId(itemId)
        latest.current.props.onSelectItem?.(itemId)
      },
      toggleGroup(groupId) {
        // All are open then, and a press would only show after the search.
        if (latest.current.isSearching) return
        if (latest.current.collapsedIds.includes(groupId)) expandGroups([groupId])
        else collapseGroups([groupId])
      },
      expandGroups,
      collapseGroups,
      collapseGroupItems: (groupId) =>
        dispatch({ type: 'showItems', groupId, count: latest.current.defaultGroupVisibleCount }),
      showMoreInGroup: (groupId) => dispatch({ type: 'showItems', groupId, count: Infinity }),
      startRename(itemId) {
        ui.scrollTo(itemId)
        ui.setRenamingId(itemId)
      },
      commitRename(itemId, text) {
        ui.setRenamingId(null)
        const { props: current, view: shown } = latest.current
        const item = shown.items.find((candidate) => current.getItemId(candidate) === itemId)
        const name = text.trim()
        if (item && name && name !== current.getItemLabel(item)) current.onRename?.(itemId, name)
      },
      cancelRename: () => ui.setRenamingId(null),
      openContextMenu(itemId) {
        ui.setActiveId(itemId)
        latest.current.props.onContextMenu?.(itemId)
      },
      focusItem,
    }
  }, [latest, ui, listId])

  // ---- leading the user to an item ----------------------------------------------------------------------------

  const handledKey = useRef<string>(undefined)
  useEffect(() => {
    if (!revealRequest) return
    const { itemId, clearQuery, clearFilters } = revealRequest
    const key = `${revealRequest.requestId}:${itemId}`
    if (key === handledKey.current) return
    const wanted = deriveResourceListItems({
      items,
      query: clearQuery ? '' : query,
      filters: clearFilters ? [] : filters,
      sortId: sort,
      getItemLabel,
      ...options,
    })
    const shown = { items: wanted, groupBy, sectionBy, groupVisibleCounts, defaultGroupVisibleCount }
    const target = findResourceListRevealTarget({ itemId, getItemId, ...shown })
    if (!target) return // It may come with the next items.
    handledKey.current = key
    const { targetGroupId, targetSectionId, visibleCount } = target
    const groupIds = [targetGroupId, targetSectionId].filter((id) => id !== null)
    const { collapsedIds: current, props: latestProps } = latest.current
    if (latestProps.collapsedIds && groupIds.some((id) => current.includes(id))) {
      latestProps.onCollapsedStateChange?.([...without(current, groupIds)])
    }
    const countedGroupId = targetGroupId
    dispatch({ type: 'revealItem', clearQuery, clearFilters, groupIds, countedGroupId, visibleCount })
    ui.setRevealFocus({ itemId })
  }, [
    revealRequest,
    items,
    query,
    filters,
    sort,
    getItemLabel,
    getItemId,
    options,
    groupBy,
    sectionBy,
    groupVisibleCounts,
    defaultGroupVisibleCount,
    latest,
    ui,
  ])

  // ---- what the parts read ------------------------------------------------------------------------------------

  const { variant, groupShowMoreLabel, groupCollapseLabel } = props
  const { getSectionHeaderAction, getGroupHeaderIcon, getGroupHeaderAction } = props
  const meta = useMemo<ResourceListMeta>(
    () => ({
      variant,
      filterOptions: filterOptions as readonly FilterOption<never>[],
      sortOptions: sortOptions as readonly SortOption<never>[],
      groupShowMoreLabel,
      groupCollapseLabel,
      getSectionHeaderAction,
      getGroupHeaderIcon,
      getGroupHeaderAction,
    }),
    [
      variant,
      filterOptions,
      sortOptions,
      groupShowMoreLabel,
      groupCollapseLabel,
      getSectionHeaderAction,
      getGroupHeaderIcon,
      getGroupHeaderAction,
    ],
  )
  const controls = useMemo(() => ({ query, filters, sort, status }), [query, filters, sort, status])
  const viewValue = useMemo(
    () => ({ ...view, revealRequest }) as ResourceListViewValue,
    [view, revealRequest],
  )
  const optionId = useCallback((itemId: string) => `${listId}-${itemId}`, [listId])
  const internals = useMemo<ResourceListInternals>(
    () => ({
      ui,
      optionId,
      getItemId: (item) => latest.current.props.getItemId(item as Item),
      getItemLabel: (item) => latest.current.props.getItemLabel(item as Item),
    }),
    [ui, optionId, latest],
  )

  return (
    <InternalsContext value={internals}>
      <ActionsContext value={actions}>
        <MetaContext value={meta}>
          <SourceItemsContext value={items}>
            <ControlsContext value={controls}>
              <ViewContext value={viewValue}>{children}</ViewContext>
            </ControlsContext>
          </SourceItemsContext>
        </MetaContext>
      </ActionsContext>
    </InternalsContext>
  )
}
