import {
  type Context,
  createContext,
  type ReactNode,
  useCallback,
  useContext,
  useSyncExternalStore,
} from 'react'

import type {
  FilterOption,
  ResourceGroup,
  ResourceListView,
  ResourceSection,
  SortOption,
  VirtualGroup,
} from './derive'
import type { GroupSnapshot, ResourceListUiService, RowSnapshot } from './ResourceListUiService'

export type ResourceListStatus = 'loading' | 'error' | 'ready'

/** The same functions for as long as the list lives. */
export interface ResourceListActions {
  setQuery: (query: string) => void
  toggleFilter: (filterId: string) => void
  setSort: (sortId: string | null) => void
  selectItem: (itemId: string) => void
  toggleGroup: (groupId: string) => void
  expandGroups: (groupIds: readonly string[]) => void
  collapseGroups: (groupIds: readonly string[]) => void
  collapseGroupItems: (groupId: string) => void
  showMoreInGroup: (groupId: string) => void
  startRename: (itemId: string) => void
  commitRename: (itemId: string, text: string) => void
  cancelRename: (itemId: string) => void
  openContextMenu: (itemId: string) => void
  /** Brings the keyboard to a row, wherever it stands. */
  focusItem: (itemId: string) => void
}

export interface ResourceListMeta {
  /** Such as "topic" or "session". */
  variant: string
  filterOptions: readonly FilterOption<never>[]
  sortOptions: readonly SortOption<never>[]
  groupShowMoreLabel?: ReactNode
  groupCollapseLabel?: ReactNode
  getSectionHeaderAction?: (section: ResourceSection) => ReactNode
  getGroupHeaderIcon?: (group: ResourceGroup) => ReactNode
  getGroupHeaderAction?: (group: ResourceGroup) => ReactNode
}

interface ResourceListControls {
  query: string
  filters: readonly string[]
  sort: string | null
  status: ResourceListStatus
}

export interface RevealRequest {
  requestId: string | number
  itemId: string
  clearQuery?: boolean
  clearFilters?: boolean
}

/** What the parts share; nobody draws again for it, since it never changes. */
export interface ResourceListInternals {
  ui: ResourceListUiService
  optionId: (itemId: string) => string
  getItemId: (item: unknown) => string
  getItemLabel: (item: unknown) => string
}

export interface ResourceListViewValue extends ResourceListView<unknown> {
  virtualGroups: readonly VirtualGroup<unknown>[]
  revealRequest?: RevealRequest
}

export const ActionsContext = createContext<ResourceListActions | null>(null)
export const MetaContext = createContext<ResourceListMeta | null>(null)
export const ControlsContext = createContext<ResourceListControls | null>(null)
export const ViewContext = createContext<ResourceListViewValue | null>(null)
export const SourceItemsContext = createContext<readonly unknown[] | null>(null)
export const InternalsContext = createContext<ResourceListInternals | null>(null)

function createReader<Value>(context: Context<Value | null>) {
  return (): Value => {
    const value = useContext(context)
    if (value === null) throw new Error('This part stands outside a ResourceList')
    return value
  }
}

export const useResourceListActions = createReader(ActionsContext)
export const useResourceListMeta = createReader(MetaContext)
export const useResourceListControls = createReader(ControlsContext)
export const useResourceListView = createReader(ViewContext)
export const useResourceListInternals = createReader(InternalsContext)

/** What a row shows of itself; the component draws again for its own row alone. */
export function useResourceListRowState(itemId: string): RowSnapshot {
  const { ui } = useResourceListInternals()
  const subscribe = useCallback((listener: () => void) => ui.subscribeRow(itemId, listener), [ui, itemId])
  return useSyncExternalStore(subscribe, () => ui.getRowSnapshot(itemId))
}

/** Of a group, or of a section by its id. */
export function useResourceListGroupState(groupId: string): GroupSnapshot {
  const { ui } = useResourceListInternals()
  const subscribe = useCallback((listener: () => void) => ui.subscribeGroup(groupId, listener), [ui, groupId])
  return useSyncExternalStore(subscribe, () => ui.getGroupSnapshot(groupId))
}
