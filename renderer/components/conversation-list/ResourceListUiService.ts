import { KeyedListeners } from '@renderer/services/KeyedListeners'

import type { ViewGroup } from './derive'

interface ResourceListUiState {
  /** The row that the arrow keys have reached. */
  activeId: string | null
  draggingId: string | null
  renamingId: string | null
  /** The row that lights up for a moment, since somebody was led to it. */
  revealFocus: { itemId: string } | null
  /** The row of what is open. */
  selectedId: string | null
}

export interface RowSnapshot {
  active: boolean
  dragging: boolean
  renaming: boolean
  revealFocused: boolean
  selected: boolean
}

export interface GroupSnapshot {
  canCollapseToDefault: boolean
  collapsed: boolean
  hasMore: boolean
  selected: boolean
  selectedVisible: boolean
  visibleCount: number
}

interface GroupRecord extends Pick<
  GroupSnapshot,
  'canCollapseToDefault' | 'collapsed' | 'hasMore' | 'visibleCount'
> {
  itemIds: ReadonlySet<string>
  visibleItemIds: ReadonlySet<string>
}

type StateGroup<Item> = Pick<
  ViewGroup<Item>,
  'group' | 'allItems' | 'items' | 'visibleCount' | 'hasMore' | 'canCollapseToDefault' | 'collapsed'
>

const EMPTY_ROW: RowSnapshot = Object.freeze({
  active: false,
  dragging: false,
  renaming: false,
  revealFocused: false,
  selected: false,
})
const EMPTY_GROUP: GroupSnapshot = Object.freeze({
  canCollapseToDefault: false,
  collapsed: false,
  hasMore: false,
  selected: false,
  selectedVisible: false,
  visibleCount: 0,
})

/**
 * What rows and groups of one list look like now, each read by itself: another selection draws two rows again, not the
 * list.
 */
export class ResourceListUiService {
  private state: ResourceListUiState
  private groups = new Map<string, GroupRecord>()
  private groupOfItem = new Map<string, string>()
  private readonly rowSnapshots = new Map<string, RowSnapshot>()
  private readonly groupSnapshots = new Map<string, GroupSnapshot>()
  private readonly rowListeners = new KeyedListeners()
  private readonly groupListeners = new KeyedListeners()
  private readonly listboxListeners = new Set<() => void>()
  private focusRequest: string | null = null
  private scroll: ((itemId: string) => void) | undefined
  private listbox: Pick<ResourceListUiState, 'activeId' | 'selectedId'>

  constructor(initial: Partial<ResourceListUiState> = {}) {
    this.state = {
      activeId: null,
      draggingId: null,
      renamingId: null,
      revealFocus: null,
      selectedId: null,
      ...initial,
    }
    const { activeId, selectedId } = this.state
    this.listbox = { activeId, selectedId }
  }

  // ---- reading: a snapshot stays the same object until it says something else ---------------------------------

  getUiSnapshot = (): Readonly<ResourceListUiState> => this.state
  getListboxSnapshot = (): Pick<ResourceListUiState, 'activeId' | 'selectedId'> => this.listbox

  getRowSnapshot = (itemId: string): RowSnapshot => {
    const { activeId, draggingId, renamingId, revealFocus, selectedId } = this.state
    const flags = {
      active: activeId === itemId,
      dragging: draggingId === itemId,
      renaming: renamingId === itemId,
      revealFocused: revealFocus?.itemId === itemId,
      selected: selectedId === itemId,
    }
    const next = Object.values(flags).includes(true) ? flags : EMPTY_ROW
    return keepEqual(this.rowSnapshots, itemId, next)
  }

  getGroupSnapshot = (groupId: string): GroupSnapshot => {
    const record = this.groups.get(groupId)
    if (!record) return EMPTY_GROUP
    const { selectedId } = this.state
    const { itemIds, visibleItemIds, ...rest } = record
    return keepEqual(this.groupSnapshots, groupId, {
      ...rest,
      selected: selectedId !== null && itemIds.has(selectedId),
      selectedVisible: selectedId !== null && visibleItemIds.has(selectedId),
    })
  }

  subscribeRow = (itemId: string, listener: () => void): (() => void) =>
    subscribe(this.rowListeners, this.rowSnapshots, itemId, listener)

  subscribeGroup = (groupId: string, listener: () => void): (() => void) =>
    subscribe(this.groupListeners, this.groupSnapshots, groupId, listener)

  subscribeListbox = (listener: () => void): (() => void) => {
    this.listboxListeners.add(listener)
    return () => void this.listboxListeners.delete(listener)
  }

  // ---- changing -------------------------------------------------------------------------------------------------

  setSelectedId(selectedId: string | null): void {
    const { selectedId: previous, activeId } = this.state
    if (selectedId === previous) return
    const groupOf = (itemId: string | null) => (itemId === null ? undefined : this.groupOfItem.get(itemId))
    // Who comes to the list by keyboard begins at what is open now.
    this.change({ selectedId, activeId: null }, [previous, selectedId, activeId])
    this.tellGroups([groupOf(previous), groupOf(selectedId)])
    this.tellListbox()
  }

  setActiveId(activeId: string | null): void {
    const previous = this.state.activeId
    if (activeId === previous) return
    this.change({ activeId }, [previous, activeId])
    this.tellListbox()
  }

  setDraggingId(draggingId: string | null): void {
    const previous = this.state.draggingId
    if (draggingId !== previous) this.change({ draggingId }, [previous, draggingId])
  }

  setRenamingId(renamingId: string | null): void {
    const previous = this.state.renamingId
    if (renamingId !== previous) this.change({ renamingId }, [previous, renamingId])
  }

  setRevealFocus(revealFocus: ResourceListUiState['revealFocus']): void {
    const previous = this.state.revealFocus
    if (revealFocus?.itemId === previous?.itemId) return
    this.change({ revealFocus }, [previous?.itemId ?? null, revealFocus?.itemId ?? null])
  }

  /** Takes the groups of the current view; tells those that changed, and those that are gone. */
  setViewGroups<Item>(groups: readonly StateGroup<Item>[], getItemId: (item: Item) => string): void {
    const previous = this.groups
    const before = new Map([...previous.keys()].map((id) => [id, this.getGroupSnapshot(id)]))
    this.groups = new Map()
    this.groupOfItem = new Map()
    for (const { group, allItems, items, ...rest } of groups) {
      const { visibleCount, hasMore, canCollapseToDefault, collapsed } = rest
      const itemIds = new Set(allItems.map(getItemId))
      const visibleItemIds = items.length === allItems.length ? itemIds : new Set(items.map(getItemId))
      const record = { visibleCount, hasMore, canCollapseToDefault, collapsed, itemIds, visibleItemIds }
      this.groups.set(group.id, record)
      for (const itemId of itemIds) this.groupOfItem.set(itemId, group.id)
    }
    const known = new Set([...previous.keys(), ...this.groups.keys()])
    this.tellGroups([...known].filter((id) => (before.get(id) ?? EMPTY_GROUP) !== this.getGroupSnapshot(id)))
  }

  /** Brings a row into view, where the list shows rows at all. */
  scrollTo = (itemId: string): void => this.scroll?.(itemId)

  setScroller(scroll: (itemId: string) => void): () => void {
    this.scroll = scroll
    return () => {
      if (this.scroll === scroll) this.scroll = undefined
    }
  }

  /** Has a row take the keyboard as soon as it is drawn. */
  requestFocus(itemId: string): void {
    this.focusRequest = itemId
  }

  /** True once, for the row that was meant. */
  takeFocusRequest(itemId: string): boolean {
    const isMeant = this.focusRequest === itemId
    if (isMeant) this.focusRequest = null
    return isMeant
  }

  private change(changes: Partial<ResourceListUiState>, rows: readonly (string | null)[]): void {
    this.state = { ...this.state, ...changes }
    for (const id of rows) if (id !== null) this.rowListeners.tell(id)
  }

  private tellGroups(ids: readonly (string | undefined)[]): void {
    for (const id of new Set(ids)) if (id !== undefined) this.groupListeners.tell(id)
  }

  private tellListbox(): void {
    const { activeId, selectedId } = this.state
    this.listbox = { activeId, selectedId }
    for (const listener of this.listboxListeners) listener()
  }
}

/** The object that was handed out last, as long as all its fields are the same. */
function keepEqual<Snapshot extends object>(
  known: Map<string, Snapshot>,
  id: string,
  next: Snapshot,
): Snapshot {
  const last = known.get(id)
  const isSame = last && Object.entries(next).every(([name, value]) => last[name as keyof Snapshot] === value)
  if (isSame) return last
  known.set(id, next)
  return next
}

function subscribe(
  listeners: KeyedListeners,
  snapshots: Map<string, object>,
  id: string,
  listener: () => void,
): () => void {
  const stop = listeners.add(id, listener)
  return () => {
    stop()
    if (!listeners.has(id)) snapshots.delete(id)
  }
}
