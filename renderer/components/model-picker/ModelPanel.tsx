import { findMatches, type UniqueModelId } from '@shared/data/model'
import type { Provider } from '@shared/data/provider'
import { CircleOffIcon, ListChecksIcon, Settings2Icon } from 'lucide-react'
import { memo, useCallback, useEffect, useId, useMemo, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'

import {
  Button,
  DynamicVirtualList,
  namePlaces,
  NoResults,
  say,
  type VirtualListHandle,
} from '@renderer/components/kit'
import type { usePins } from '@renderer/hooks/pins'
import { useLatest } from '@renderer/hooks/useLatest'
import { formatList } from '@renderer/i18n/formats'
import { tellFailure } from '@renderer/services/tellFailure'

import {
  buildModelList,
  groupModels,
  type ModelCandidate,
  type ModelGroupHeader,
  type ModelItem,
} from './modelItems'
import { ModelRow } from './ModelRow'
import { type ModelDisplayTag, modelMatchesDisplayTag, ModelTag } from './modelTags'
import { prepareSearch } from './prepareSearch'
import { type SelectorBottomAction, SelectorPanel } from './SelectorShell'
import { useModelListKeyboardNav } from './useModelListKeyboardNav'
import { MODEL_SELECTOR_TAGS, useModelTagFilter } from './useModelTagFilter'

interface ModelPanelProps {
  isOpen: boolean
  isLoading: boolean
  /** There is no model at all to talk to. */
  isUnconnected: boolean
  candidates: readonly ModelCandidate[]
  pins: Pick<ReturnType<typeof usePins>, 'pinnedIds' | 'togglePin' | 'isLoading'>
  selectedIds: readonly UniqueModelId[]
  multiple: boolean
  /** Offers to choose nothing. */
  noneOptionLabel: string | undefined
  showTagFilter: boolean
  portalContainer: HTMLElement | null
  onClose: () => void
  /** Takes all that are chosen. */
  onSelect: (ids: readonly UniqueModelId[]) => void
  onSettings: (provider?: Provider) => void
}

/** Nobody filters so few. */
const FEW = 10
const HEADER_HEIGHT = 28
const ROW_HEIGHT = 36
/** What is said in place of a list, with its button. */
const ADVICE_HEIGHT = 112
const SCROLL_REST_MS = 150

/** The open list, with all that is typed and pointed at in it. */
export function ModelPanel({
  isOpen,
  isLoading,
  isUnconnected,
  candidates,
  pins: { pinnedIds, togglePin, isLoading: arePinsLoading },
  selectedIds,
  multiple,
  noneOptionLabel,
  showTagFilter,
  portalContainer,
  onClose,
  onSelect,
  onSettings,
}: ModelPanelProps) {
  const { t } = useTranslation()
  const listId = useId()
  const [search, setSearch] = useState('')
  const [movedKey, setMovedKey] = useState<string | null>(null)
  const [isMultiSelect, setIsMultiSelect] = useState(multiple)
  const [isScrolled, setIsScrolled] = useState(false)
  const { selectedTags, toggleTag, matchesTags } = useModelTagFilter()
  const list = useRef<VirtualListHandle>(null)

  const groups = useMemo(() => {
    const matching = selectedTags.length
      ? candidates.filter(({ model, provider }) => matchesTags(model, provider))
      : candidates
    return groupModels(matching, pinnedIds)
  }, [candidates, pinnedIds, selectedTags, matchesTags])
  const all = useMemo(() => groups.flatMap((group) => group.items), [groups])
  useEffect(() => (isOpen ? prepareSearch(all, getSearchFields) : undefined), [isOpen, all])
  const items = useMemo(
    () => buildModelList(groups, findMatches(all, getSearchFields, search)),
    [groups, all, search],
  )
  const rows = useMemo(() => items.filter((item) => item.type === 'model'), [items])
  const places = useMemo(() => namePlaces(items), [items])
  /** As high as the whole list: it doesn't shrink below the pointer of someone who searches. */
  const fullHeight = useMemo(() => {
    if (candidates.length === 0) return ADVICE_HEIGHT
    const groups = new Set(candidates.map(({ provider }) => provider.id)).size
    return Math.max(candidates.length, 2) * ROW_HEIGHT + groups * HEADER_HEIGHT
  }, [candidates])

  const selected = useMemo(() => new Set<string>(selectedIds), [selectedIds])
  const start = search ? rows[0] : (rows.find(({ modelId }) => selected.has(modelId)) ?? rows[0])
  const focused = rows.find(({ key }) => key === movedKey) ?? start

  const choose = ({ modelId }: ModelItem) => {
    if (isMultiSelect) {
      const next = selected.has(modelId)
        ? selectedIds.filter((id) => id !== modelId)
        : [...selectedIds, modelId]
      onSelect(next)
      // Screen readers would name the first of them at most.
      const names = next.map((id) => candidates.find(({ model }) => model.id === id)?.model.name ?? id)
      say(formatList(names) || t('common.none'))
      return
    }
    onClose()
    onSelect([modelId])
  }
  const latest = useLatest({ choose, togglePin, onSettings, isScrolled })
  const goToSettings = useCallback((provider?: Provider) => latest.current.onSettings(provider), [latest])
  const chooseStable = useCallback((item: ModelItem) => latest.current.choose(item), [latest])
  const pin = useCallback(
    (modelId: UniqueModelId) =>
      void latest.current.togglePin(modelId).catch((error: unknown) => tellFailure(error)),
    [latest],
  )
  const scrolledAt = useRef(0)
  const hover = useCallback((item: ModelItem) => {
    // Rows that scroll by below a resting pointer are not meant.
    if (performance.now() - scrolledAt.current > SCROLL_REST_MS) setMovedKey(item.key)
  }, [])

  useModelListKeyboardNav({
    isOpen,
    items: rows,
    focusedKey: focused?.key ?? null,
    multiple,
    onClose,
    onFocus: (item) => {
      setMovedKey(item.key)
      scrolledAt.current = performance.now()
      list.current?.scrollToIndex(items.indexOf(item))
    },
    onSelect: choose,
  })

  const startIndex = start ? items.indexOf(start) : -1
  useEffect(() => {
    if (isOpen && !isLoading && startIndex > 0) list.current?.scrollToIndex(startIndex, { align: 'center' })
    // oxlint-disable-next-line react-hooks/exhaustive-deps -- later changes of the list leave it where it is.
  }, [isOpen, isLoading])
  useEffect(() => {
    const element = list.current?.scrollElement
    // Setting it asks for the layout of the whole page, which costs more than the search.
    if (latest.current.isScrolled) element?.scrollTo({ top: 0 })
  }, [latest, search, selectedTags])

  const bottomActions: SelectorBottomAction[] = []
  if (noneOptionLabel !== undefined)
    bottomActions.push({
      type: 'selectable',
      selected: selectedIds.length === 0,
      icon: <CircleOffIcon aria-hidden />,
      label: noneOptionLabel,
      onClick: () => {
        onClose()
        onSelect([])
      },
    })
  if (multiple)
    bottomActions.push({
      type: 'selectable',
      selected: isMultiSelect,
      icon: <ListChecksIcon aria-hidden />,
      label: t('models.select_several'),
      onClick: () => {
        // Back to one: the first stays.
        if (isMultiSelect && selectedIds.length > 1) onSelect(selectedIds.slice(0, 1))
        setIsMultiSelect(!isMultiSelect)
      },
    })

  const noneAtAll = isUnconnected ? 'models.none_connected' : 'models.none_offered'
  return (
    <SelectorPanel
      search={{
        value: search,
        onChange: (text) => {
          setSearch(text)
          setMovedKey(null)
        },
        placeholder: t('models.search_placeholder'),
        inputProps: {
          role: 'combobox',
          'aria-expanded': true,
          'aria-controls': listId,
          'aria-activedescendant': focused && `${listId}-${focused.key}`,
        },
      }}
      filters={
        showTagFilter &&
        candidates.length > FEW && (
          <TagFilter candidates={candidates} selected={selectedTags} onToggle={toggleTag} />
        )
      }
      selectionBar={
        isMultiSelect && (
          <div className="px-2 text-xs text-muted-foreground">
            {t('models.selected_count', { count: selectedIds.length })}
          </div>
        )
      }
      bottomActions={bottomActions}
      listHeight={fullHeight}
    >
      {items.length > 0 ? (
        <DynamicVirtualList
          id={listId}
          role="listbox"
          data-ui="ui.model-selector.listbox"
          aria-label={t('common.model')}
          aria-multiselectable={isMultiSelect || undefined}
          ref={list}
          list={items}
          getItemKey={(index) => places[index]!}
          estimateSize={(index) => (items[index]?.type === 'group' ? HEADER_HEIGHT : ROW_HEIGHT)}
          hasExactSizes
          isSticky={(index) => items[index]?.type === 'group'}
          scrollPaddingStart={HEADER_HEIGHT + ROW_HEIGHT}
          overscan={search && !isScrolled ? 0 : 6}
          onScroll={({ currentTarget }) => {
            scrolledAt.current = performance.now()
            setIsScrolled(currentTarget.scrollTop > 0)
          }}
        >
          {(item) =>
            item.type === 'group' ? (
              <GroupHeader header={item} onSettings={goToSettings} />
            ) : (
              <ModelRow
                item={item}
                id={`${listId}-${item.key}`}
                isFocused={item === focused}
                isPointed={item.key === movedKey}
                isSelected={selected.has(item.modelId)}
                showCheckbox={isMultiSelect}
                showPinActions
                isPinActionDisabled={arePinsLoading}
                detailPortalContainer={portalContainer}
                onPin={pin}
                onSelect={chooseStable}
                onHover={hover}
                t={t}
              />
            )
          }
        </DynamicVirtualList>
      ) : (
        !isLoading && (
          <div
            data-ui="ui.model-selector.model-selector-empty"
            className="m-auto px-2 text-center text-sm text-muted-foreground"
          >
            <NoResults text={t(candidates.length > 0 ? 'models.no_matches' : noneAtAll)} />
            {candidates.length === 0 && (
              <Button variant="outline" size="sm" className="mx-auto mt-3 flex" onClick={() => onSettings()}>
                {t(isUnconnected ? 'setup.service.title' : 'models.go_to_services')}
              </Button>
            )}
          </div>
        )
      )}
    </SelectorPanel>
  )
}

const getSearchFields = (item: ModelItem) => item.fields

const GroupHeader = memo(function GroupHeader({
  header: { groupKind, title, provider, canNavigateToSettings },
  onSettings,
}: {
  header: ModelGroupHeader
  onSettings: (provider?: Provider) => void
}) {
  const { t } = useTranslation()
  const latest = useLatest(provider)
  const open = useCallback(() => onSettings(latest.current), [latest, onSettings])
  return (
    <div className="flex h-7 items-center justify-between gap-2 bg-popover px-2 text-xs text-muted-foreground">
      <span className="truncate">{groupKind === 'pinned' ? t('models.pinned') : title}</span>
      {canNavigateToSettings && <SettingsButton onClick={open} />}
    </div>
  )
})

/** Stays as it is when its header stands for another service. */
const SettingsButton = memo(function SettingsButton({ onClick }: { onClick: () => void }) {
  const label = useTranslation().t('navigate.provider_settings')
  return (
    <Button
      variant="ghost"
      size="icon-sm"
      title={label}
      aria-label={label}
      className="size-6"
      tabIndex={-1}
      onClick={onClick}
    >
      <Settings2Icon aria-hidden />
    </Button>
  )
})

const TagFilter = memo(function TagFilter({
  candidates,
  selected,
  onToggle,
}: {
  candidates: readonly ModelCandidate[]
  selected: readonly ModelDisplayTag[]
  onToggle: (tag: ModelDisplayTag) => void
}) {
  const { t } = useTranslation()
  const tags = useMemo(
    () =>
      MODEL_SELECTOR_TAGS.filter((tag) =>
        candidates.some(({ model, provider }) => modelMatchesDisplayTag(model, tag, provider)),
      ),
    [candidates],
  )
  if (tags.length === 0) return null
  return (
    <div role="group" aria-label={t('models.filter_by_tag')} className="flex flex-wrap gap-1 px-0.5">
      {tags.map((tag) => (
        <ModelTag
          key={tag}
          tag={tag}
          size={11}
          showLabel
          showTooltip={false}
          inactive={!selected.includes(tag)}
          aria-pressed={selected.includes(tag)}
          onClick={() => onToggle(tag)}
        />
      ))}
    </div>
  )
})
