import { ArrowLeftIcon, SearchIcon } from 'lucide-react'
import { type KeyboardEvent, useEffect, useEffectEvent, useMemo, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { ReadFailure } from '@renderer/components/error/ReadFailure'
import {
  getGroupedVirtualListRowIndex,
  type GroupEntry,
  GroupedVirtualList,
} from '@renderer/components/grouped-list'
import { Button, EmptyState, Spinner, type VirtualListHandle, NoResults } from '@renderer/components/kit'
import { telling } from '@renderer/services/tellFailure'

import { FilterPills, TimeFilterDropdown } from './filters'
import { MessagePreview } from './MessagePreview'
import { findPagesByName } from './pagesByName'
import { buildGlobalMessageSearchGroups, buildGlobalSearchGroups } from './results'
import {
  FOOTER_HEIGHT,
  getGlobalSearchOptionDomId,
  GlobalMessageSearchGroupHeader,
  GlobalSearchGroupFooter,
  GlobalSearchGroupHeader,
  GlobalSearchLoadMoreRow,
  GlobalSearchMessageRow,
  GlobalSearchMoreRow,
  GlobalSearchRow,
  HEADER_HEIGHT,
  MESSAGE_HEADER_HEIGHT,
  ROW_HEIGHT,
} from './rows'
import { getUpdatedAtFromForTimeFilter, type TimeFilter } from './timeFilter'
import {
  ENTITY_FILTERS,
  type EntityFilter,
  type GlobalSearchPanelGroup,
  type GlobalSearchPanelItem,
  type GroupFooter,
  MESSAGE_SOURCE_FILTERS,
  type MessageSearchGroup,
  type MessageSourceFilter,
  type PanelMode,
} from './types'
import {
  getGlobalSearchFooterItemId,
  GLOBAL_MESSAGE_SEARCH_LOAD_MORE_ITEM_ID,
  useGlobalSearchKeyboard,
} from './useGlobalSearchKeyboard'
import { useOpenItem } from './useOpenItem'
import { useRefreshedRecents } from './useRefreshedRecents'
import {
  listSearchableEntities,
  MESSAGES_PER_PAGE,
  useEntitySearch,
  useMessageSearch,
} from './useSearchResults'

type Row = GlobalSearchPanelItem
/** Either list of the panel, as the grouped list takes it. */
type Entry = GroupEntry<string, Row, GlobalSearchPanelGroup | MessageSearchGroup, GroupFooter>

/** One field that finds everything: places visited last, things by their names, messages by what they say. */
export function GlobalSearchPanel({ text = '', onClose }: { text?: string; onClose: () => void }) {
  const { t, i18n } = useTranslation()
  const [query, setQuery] = useState(text)
  const [panelMode, setPanelMode] = useState<PanelMode>('search')
  const [filter, setFilter] = useState<EntityFilter>('all')
  const [source, setSource] = useState<MessageSourceFilter>('all')
  const [timeFilter, setTimeFilter] = useState<TimeFilter>('any')
  const [expandedIds, setExpandedIds] = useState<ReadonlySet<string>>(new Set())
  const isMessageSearch = panelMode === 'message-search'
  const since = useMemo(() => getUpdatedAtFromForTimeFilter(timeFilter), [timeFilter])

  const [types] = useState(listSearchableEntities)
  const recentItems = useRefreshedRecents()
  const entities = useEntitySearch({ query, types, updatedAtFrom: since })
  const response = entities.data
  const messages = useMessageSearch({
    query,
    source: isMessageSearch ? source : 'all',
    createdAtFrom: since,
    enabled: isMessageSearch || filter === 'all',
  })

  const [buildGroups, buildMessageGroups] = useMemo(() => {
    const found = { response, messageItems: messages.items, pages: findPagesByName(query) }
    return [
      (expandedGroupIds: ReadonlySet<string>) =>
        buildGlobalSearchGroups({ query, filter, recentItems, expandedGroupIds, ...found }),
      (expandedParentIds: ReadonlySet<string>) =>
        buildGlobalMessageSearchGroups({ items: messages.items, expandedParentIds }),
    ]
  }, [query, filter, recentItems, response, messages.items])
  const groups = useMemo(() => buildGroups(expandedIds), [buildGroups, expandedIds])
  const messageGroups = useMemo(() => buildMessageGroups(expandedIds), [buildMessageGroups, expandedIds])
  const keyboard = useGlobalSearchKeyboard({
    groups,
    messageGroups,
    hasMoreMessageResults: messages.hasMore,
    panelMode,
  })
  const { activeItem, activeItemId, moveActiveItem, setActiveItemId } = keyboard
  const openElsewhere = useOpenItem(query, onClose)

  const open = (item: Row): void => {
    if (item.kind === 'message-load-more') void telling(messages.loadMore)()
    else if (item.kind === 'more') expand(item.parentId)
    else if (item.kind === 'footer') openFooter(item.footer)
    else void openElsewhere(item)
  }
  /** The keyboard goes on at the first row that has come. */
  const expand = (groupId: string): void => {
    const next = new Set(expandedIds).add(groupId)
    const find = (list: readonly (GlobalSearchPanelGroup | MessageSearchGroup)[]) =>
      list.find(({ id }) => id === groupId)?.items.filter(({ kind }) => kind !== 'more') ?? []
    const [before, after] = isMessageSearch
      ? [messageGroups, buildMessageGroups(next)]
      : [groups, buildGroups(next)]
    setExpandedIds(next)
    setActiveItemId(find(after)[find(before).length]?.id)
  }
  const openFooter = (footer: GroupFooter): void => {
    if (footer.kind === 'expand-results') expand(footer.groupId)
    else setPanelMode('message-search')
  }
  const goBack = () => setPanelMode('search')

  const onKeyDown = (event: KeyboardEvent) => {
    // Enter also confirms what an input method offers, and the arrows choose there.
    if (event.nativeEvent.isComposing) return
    if (event.key === 'ArrowDown' || event.key === 'ArrowUp') {
      event.preventDefault()
      moveActiveItem(event.key === 'ArrowDown' ? 1 : -1)
    } else if (event.key === 'Enter' && activeItem) {
      event.preventDefault()
      open(activeItem)
    } else if (isMessageSearch && event.key === 'Backspace' && !query) {
      goBack()
    }
  }
  const onEscape = useEffectEvent((event: globalThis.KeyboardEvent) => {
    if (event.key !== 'Escape' || event.isComposing) return
    event.preventDefault()
    event.stopPropagation()
    goBack()
  })
  useEffect(() => {
    if (!isMessageSearch) return undefined
    // Before the dialog hears of it, which would close.
    const listen = (event: globalThis.KeyboardEvent) => onEscape(event)
    window.addEventListener('keydown', listen, true)
    return () => window.removeEventListener('keydown', listen, true)
  }, [isMessageSearch])

  const entries: Entry[] = isMessageSearch
    ? [
        ...messageGroups.map((group) => ({ group: group.id, header: group, items: group.items })),
        ...(messages.hasMore
          ? [
              {
                group: 'more',
                items: [{ kind: 'message-load-more' as const, id: GLOBAL_MESSAGE_SEARCH_LOAD_MORE_ITEM_ID }],
              },
            ]
          : []),
      ]
    : groups.map((group) => ({ group: group.id, header: group, items: group.items, footer: group.footer }))
  const list = useRef<VirtualListHandle>(null)
  useEffect(() => {
    const row =
      activeItemId === undefined
        ? undefined
        : getGroupedVirtualListRowIndex(
            entries,
            activeItemId,
            (item) => item.id,
            (group, footer) => getGlobalSearchFooterItemId(group, footer),
          )
    // With the first row its header comes into sight, too.
    if (row !== undefined) list.current?.scrollToIndex(row === 1 ? 0 : row)
    // oxlint-disable-next-line react-hooks/exhaustive-deps -- only when another row is reached.
  }, [activeItemId])

  const rowProps = (item: Row) => ({
    active: item.id === activeItemId,
    onMouseEnter: () => setActiveItemId(item.id),
    onOpen: () => open(item),
  })
  const renderRow = (item: Row) => {
    const common = { ...rowProps(item), query, language: i18n.language }
    switch (item.kind) {
      case 'recent':
      case 'result':
        return <GlobalSearchRow item={item} {...common} />
      case 'message':
        return <GlobalSearchMessageRow item={item} {...common} />
      case 'message-parent':
        return <GlobalMessageSearchGroupHeader group={item.group} />
      case 'more':
        return <GlobalSearchMoreRow item={item} {...rowProps(item)} />
      case 'message-load-more':
        return (
          <GlobalSearchLoadMoreRow
            count={MESSAGES_PER_PAGE}
            isLoading={messages.isLoadingMore}
            {...rowProps(item)}
          />
        )
      case 'footer':
        return null
    }
  }

  const hasQuery = query.trim() !== ''
  // At first screen readers say the field, and not the row that Enter would open.
  const [isUsed, setIsUsed] = useState(false)
  const isEmpty = entries.length === 0
  const preview = isMessageSearch && activeItem?.kind === 'message' ? activeItem.result : undefined
  return (
    <div
      data-ui="app.global-search"
      className="flex min-h-0 flex-1 flex-col"
      onKeyDown={(event) => {
        setIsUsed(true)
        onKeyDown(event)
      }}
    >
      <div className="flex h-14 shrink-0 items-center gap-3 px-5">
        {isMessageSearch ? (
          <Button
            variant="ghost"
            size="icon-sm"
            className="-mx-1.5"
            aria-label={t('common.back')}
            onClick={goBack}
          >
            <ArrowLeftIcon aria-hidden />
          </Button>
        ) : (
          <SearchIcon aria-hidden size={18} className="shrink-0 text-icon" />
        )}
        <input
          autoFocus
          dir="auto"
          role="combobox"
          aria-expanded
          aria-controls="global-search-list"
          aria-activedescendant={
            isUsed && activeItemId ? getGlobalSearchOptionDomId(activeItemId) : undefined
          }
          aria-label={t('globalSearch.open')}
          placeholder={t('globalSearch.placeholder')}
          value={query}
          className="h-full min-w-0 flex-1 bg-transparent text-lg outline-none placeholder:text-muted-foreground"
          onChange={(event) => {
            setQuery(event.target.value)
            setExpandedIds(new Set())
            setActiveItemId(undefined)
          }}
        />
        {messages.isSearching && hasQuery && <Spinner />}
      </div>
      <div className="flex h-11 shrink-0 items-center justify-between gap-2 px-3 pb-2">
        {isMessageSearch ? (
          <FilterPills
            values={types.includes('session') ? MESSAGE_SOURCE_FILTERS : ['all']}
            value={source}
            onChange={setSource}
          />
        ) : (
          <FilterPills values={filtersFor(types)} value={filter} onChange={setFilter} />
        )}
        <TimeFilterDropdown timeFilter={timeFilter} panelMode={panelMode} onSelect={setTimeFilter} />
      </div>
      <div className="flex min-h-0 flex-1">
        <div className="min-w-0 flex-1">
          {entities.error && hasQuery && isEmpty && !isMessageSearch ? (
            <ReadFailure error={entities.error} onRetry={entities.refetch} />
          ) : messages.error && isEmpty ? (
            <ReadFailure error={messages.error} onRetry={messages.retry} />
          ) : isEmpty ? (
            hasQuery && !messages.isSearching && <EmptyState compact title={<NoResults />} />
          ) : (
            <GroupedVirtualList
              ref={list}
              id="global-search-list"
              role="listbox"
              aria-label={t('globalSearch.open')}
              className="px-3 pb-3"
              groups={entries}
              estimateItemSize={heightOf}
              estimateGroupHeaderSize={() => (isMessageSearch ? MESSAGE_HEADER_HEIGHT : HEADER_HEIGHT)}
              estimateGroupFooterSize={() => FOOTER_HEIGHT}
              renderItem={renderRow}
              renderGroupHeader={(header) =>
                'sourceType' in header ? (
                  <GlobalMessageSearchGroupHeader group={header} />
                ) : (
                  <GlobalSearchGroupHeader group={header} />
                )
              }
              renderGroupFooter={(footer, group) => {
                const id = getGlobalSearchFooterItemId(group, footer)
                return (
                  <GlobalSearchGroupFooter
                    domId={id}
                    footer={footer}
                    {...rowProps({ kind: 'footer', id, footer })}
                  />
                )
              }}
            />
          )}
        </div>
        {preview && (
          <div className="w-1/2 shrink-0 border-t border-l max-sm:hidden">
            <MessagePreview result={preview} query={query} />
          </div>
        )}
      </div>
    </div>
  )
}

const heightOf = ({ kind }: Row): number =>
  kind === 'message-parent' ? MESSAGE_HEADER_HEIGHT : kind === 'more' ? FOOTER_HEIGHT : ROW_HEIGHT

function filtersFor(types: readonly string[]): EntityFilter[] {
  const typeOf = (filter: EntityFilter) => (filter === 'knowledge' ? 'knowledge-base' : filter)
  return ENTITY_FILTERS.filter((filter) => filter === 'all' || types.includes(typeOf(filter)))
}
