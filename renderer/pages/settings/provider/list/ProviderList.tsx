import { findMatches } from '@shared/data/model'
import { isZentriAIProvider, type Provider } from '@shared/data/provider'
import { useVirtualizer } from '@tanstack/react-virtual'
import { PlusIcon } from 'lucide-react'
import {
  type ComponentProps,
  createContext,
  memo,
  type MouseEvent,
  useCallback,
  useContext,
  useEffect,
  useMemo,
  useRef,
  useState,
} from 'react'
import { useTranslation } from 'react-i18next'

import { CommandContextMenu } from '@renderer/command'
import { Button, NoResults, Scrollbar, Sortable, walkByArrows } from '@renderer/components/kit'
import { getProviderSearchFields } from '@renderer/hooks/providers'
import { useReorder } from '@renderer/hooks/reorder'
import { useLatest } from '@renderer/hooks/useLatest'
import { tellFailure } from '@renderer/services/tellFailure'

import {
  getGroupedPresetIds,
  groupProvidersByPreset,
  membersOf,
  type ProviderListEntry,
  reorderProviderBlocks,
} from './providerBlocks'
import { type FilterMode, isFilterMatch, ProviderListHeaderFilterMenu } from './ProviderListHeaderFilterMenu'
import { ProviderListItemWithContextMenu } from './ProviderListItem'
import { ProviderListSearchField } from './ProviderListSearchField'
import { type ProviderActions, useProviderMenu } from './useProviderMenu'

const ROWS = ':not([hidden]) > [data-provider] > button:first-child'

interface ProviderListProps {
  providers: readonly Provider[]
  selectedId: string | undefined
  actions: ProviderActions
  onAdd: () => void
}

/** All services, in the user's order; those that are in use say so. */
export function ProviderList({ providers, selectedId, actions, onAdd }: ProviderListProps) {
  const { t } = useTranslation()
  const [search, setSearch] = useState('')
  const [filterMode, setFilterMode] = useState<FilterMode>('all')
  const { applyReorderedList } = useReorder<Provider>('/providers')
  const list = useRef<HTMLDivElement>(null)
  useSelectionInView(list, providers, selectedId)

  const grouped = useMemo(() => getGroupedPresetIds(providers), [providers])
  const latestMenu = useLatest(useProviderMenu(actions, grouped))
  const getMenu = useCallback((provider: Provider) => latestMenu.current(provider), [latestMenu])
  const [clickedId, setClickedId] = useState<string>()
  const clicked = providers.find(({ id }) => id === clickedId)
  const noteClicked = (event: MouseEvent) => {
    const row = (event.target as Element).closest<HTMLElement>('[data-provider]')
    setClickedId(row?.dataset['provider'])
    if (!row) event.preventDefault() // Between two rows there is nothing to offer.
  }

  const entries = useMemo(() => groupProvidersByPreset(providers), [providers])
  const listed = useMemo(() => {
    const matches = findMatches(providers, getProviderSearchFields, search)
    return entries
      .flatMap(membersOf)
      .filter((provider) => matches.has(provider) && isFilterMatch(provider, filterMode))
  }, [providers, entries, filterMode, search])

  const idsInSight = useIdsInSight(list, listed)
  const tabStop = listed.find(({ id }) => id === selectedId) ?? listed[0]
  const view = { listed: new Set(listed), idsInSight, selectedId, tabStopId: tabStop?.id }

  const reorder = async (oldIndex: number, newIndex: number) => {
    const items = entries.map((entry) => ({ providerIds: membersOf(entry).map(({ id }) => id) }))
    const all = [...providers]
    const reordered = reorderProviderBlocks({ providers: all, items, oldIndex, newIndex })
    if (reordered === all) return
    try {
      await applyReorderedList(reordered)
    } catch (error) {
      tellFailure(error, 'settings.provider.save_failed')
    }
  }
  const latestReorder = useLatest(reorder)
  const reorderStable = useCallback(
    ({ oldIndex, newIndex }: { oldIndex: number; newIndex: number }) =>
      void latestReorder.current(oldIndex, newIndex),
    [latestReorder],
  )

  return (
    <nav
      aria-label={t('settings.menu.provider')}
      className="isolate flex h-full w-60 shrink-0 flex-col border-r-[0.5px] @max-4xl/settings:w-48 @max-md/settings:w-32"
    >
      <div className="flex flex-col px-2.5 pt-2.5 pb-2">
        <ProviderListSearchField
          value={search}
          onValueChange={setSearch}
          // Down leads to what it has found, and Enter opens the first of it.
          onKeyDown={(event) => {
            const first = list.current?.querySelector<HTMLElement>(ROWS)
            if (event.key === 'ArrowDown') first?.focus()
            else if (event.key === 'Enter' && search.trim()) first?.click()
            else return
            event.preventDefault()
          }}
          trailing={<ProviderListHeaderFilterMenu filterMode={filterMode} onFilterChange={setFilterMode} />}
        />
      </div>
      <Scrollbar ref={list} className="min-h-0 flex-1 pl-2.5">
        {listed.length === 0 && (
          <p className="px-2 py-3 text-sm text-muted-foreground">
            <NoResults />
          </p>
        )}
        {/* One menu for all: each would listen to every key. */}
        <CommandContextMenu location="webcontents.context" extraItems={clicked && getMenu(clicked)}>
          <div onContextMenu={noteClicked} onKeyDown={(event) => walkByArrows(event, ROWS)}>
            <View value={view}>
              <SortableProviders
                entries={entries}
                onSortEnd={reorderStable}
                onSelect={actions.select}
                getMenu={getMenu}
              />
            </View>
          </div>
        </CommandContextMenu>
      </Scrollbar>
      <div className="p-2.5">
        <Button variant="outline" size="sm" className="w-full" onClick={onAdd}>
          <PlusIcon aria-hidden />
          {t('settings.provider.add.title')}
        </Button>
      </div>
    </nav>
  )
}

interface ProviderListView {
  listed: ReadonlySet<Provider>
  idsInSight: ReadonlySet<string>
  selectedId: string | undefined
  tabStopId: string | undefined
}

/** What changes while somebody looks for a service. Only the rows know of it: the items around them are slow to draw. */
const View = createContext<ProviderListView>(undefined!)

type RowActions = Pick<ComponentProps<typeof ProviderListItemWithContextMenu>, 'onSelect' | 'getMenu'>

interface SortableProvidersProps extends RowActions {
  entries: readonly ProviderListEntry<Provider>[]
  onSortEnd: (change: { oldIndex: number; newIndex: number }) => void
}

const SortableProviders = memo(function SortableProviders({
  entries,
  onSortEnd,
  ...actions
}: SortableProvidersProps) {
  return (
    <Sortable<ProviderListEntry<Provider>>
      items={entries}
      itemKey={keyOfEntry}
      isFixed={(entry) => membersOf(entry).some(isZentriAIProvider)}
      isPointerOnly
      onSortEnd={onSortEnd}
      renderItem={(entry, { dragging }) =>
        membersOf(entry).map((provider) => (
          <ProviderRow key={provider.id} provider={provider} dragging={dragging} {...actions} />
        ))
      }
    />
  )
})

function ProviderRow({
  provider,
  dragging,
  ...actions
}: RowActions & { provider: Provider; dragging: boolean }) {
  const { listed, idsInSight, selectedId, tabStopId } = useContext(View)
  const isInSight = dragging || idsInSight.has(provider.id)
  const [isDrawn, setIsDrawn] = useState(isInSight)
  if (isInSight && !isDrawn) setIsDrawn(true)
  return (
    // Hidden rather than taken out: most come back with the next word.
    <div
      hidden={!listed.has(provider)}
      className={isInSight ? undefined : '[content-visibility:auto]'}
      style={{ height: ROW_HEIGHT }}
    >
      <ProviderListItemWithContextMenu
        provider={provider}
        selected={provider.id === selectedId}
        isTabStop={provider.id === tabStopId}
        isDrawn={isDrawn}
        {...actions}
      />
    </div>
  )
}

const keyOfEntry = (entry: ProviderListEntry<Provider>) =>
  entry.kind === 'single' ? entry.provider.id : `group:${entry.presetProviderId}`

const ROW_HEIGHT = 38

/** The providers whose rows are seen, or soon will be. */
function useIdsInSight(
  list: React.RefObject<HTMLElement | null>,
  providers: readonly Provider[],
): ReadonlySet<string> {
  // oxlint-disable-next-line react/incompatible-library -- its functions are used here only, never memoised
  const rows = useVirtualizer({
    count: providers.length,
    getScrollElement: () => list.current,
    estimateSize: () => ROW_HEIGHT,
    overscan: 5,
  })
  const items = rows.getVirtualItems()
  // A list that has become shorter is scrolled back to its last rows, and says so a frame too late.
  const seenAtEnd = Math.ceil((rows.scrollRect?.height ?? 0) / ROW_HEIGHT)
  const first = Math.min(items[0]?.index ?? 0, Math.max(0, providers.length - seenAtEnd))
  return new Set(providers.slice(first, (items.at(-1)?.index ?? -1) + 1).map(({ id }) => id))
}

/**
 * Another choice is brought into sight, and the same one when it moves to the first place, as by being switched on. Other
 * news leave the list where it is.
 */
function useSelectionInView(
  list: React.RefObject<HTMLElement | null>,
  providers: readonly Provider[],
  selectedId: string | undefined,
): void {
  const index = providers.findIndex(({ id }) => id === selectedId)
  const seen = useRef<{ id: string | undefined; index: number }>({ id: undefined, index: -1 })
  useEffect(() => {
    const before = seen.current
    seen.current = { id: selectedId, index }
    const wasThere = before.id === selectedId && before.index >= 0
    const hasComeFirst = index === 0 && before.index > 0
    if (!selectedId || index < 0 || (wasThere && !hasComeFirst)) return
    const frame = requestAnimationFrame(() => {
      const row = list.current?.querySelector(`[data-provider="${CSS.escape(selectedId)}"]`)
      const box = list.current?.getBoundingClientRect()
      const place = row?.getBoundingClientRect()
      if (!row || !box || !place || (place.top >= box.top && place.bottom <= box.bottom)) return
      row.scrollIntoView({ block: 'nearest' })
    })
    return () => cancelAnimationFrame(frame)
  }, [list, index, selectedId])
}
