import type { CommandId } from '@shared/command'
import type { Model, UniqueModelId } from '@shared/data/model'
import {
  hasAddress,
  isLoginBasedProvider,
  LOCAL_EMBEDDING_PROVIDER_ID,
  type Provider,
} from '@shared/data/provider'
import { CircleOffIcon, ListChecksIcon, Settings2Icon } from 'lucide-react'
import {
  type ComponentProps,
  memo,
  type ReactElement,
  useCallback,
  useEffect,
  useId,
  useMemo,
  useRef,
  useState,
} from 'react'
import { useTranslation } from 'react-i18next'

import { useCommandHandler } from '@renderer/command'
import {
  Button,
  DynamicVirtualList,
  IconButton,
  toast,
  type VirtualListHandle,
} from '@renderer/components/kit'
import { useModels } from '@renderer/hooks/models'
import { usePins } from '@renderer/hooks/pins'
import { getProviderDisplayName, useProviders } from '@renderer/hooks/providers'
import { useLatest } from '@renderer/hooks/useLatest'
import { formatErrorMessage } from '@renderer/services/errors'
import { loggerService } from '@renderer/services/LoggerService'
import { openRoute } from '@renderer/services/openRoute'

import {
  buildModelList,
  collectCandidates,
  groupModels,
  type ModelCandidate,
  type ModelGroupHeader,
  type ModelItem,
  type ModelListItem,
  prepareSearch,
  sortProvidersByPriority,
} from './modelItems'
import { ModelRow } from './ModelRow'
import { type ModelDisplayTag, modelMatchesDisplayTag, ModelTag } from './modelTags'
import { getMalformedSelectionWarning, normalizeSelectedIdsFromValue } from './selection'
import { type SelectorBottomAction, SelectorShell } from './SelectorShell'
import { useModelListKeyboardNav } from './useModelListKeyboardNav'
import { MODEL_SELECTOR_TAGS, useModelTagFilter } from './useModelTagFilter'

const logger = loggerService.withContext('ModelSelector')

type Chosen = Pick<Model, 'id'>

type Choice<Value, Answer> =
  | {
      multiple?: false
      value?: Value | null
      noneOptionLabel?: undefined
      onSelect: (chosen: Answer) => void
    }
  | {
      multiple?: false
      value?: Value | null
      /** Offers to choose nothing. */
      noneOptionLabel: string
      onSelect: (chosen: Answer | undefined) => void
    }
  | {
      /** Hands over all that are chosen, after every change. */
      multiple: true
      value?: readonly Value[]
      noneOptionLabel?: undefined
      onSelect: (chosen: Answer[]) => void
    }

export type ModelSelectorProps = (
  | ({ selectionType?: 'model' } & Choice<Chosen, Model>)
  | ({ selectionType: 'id' } & Choice<UniqueModelId | '', UniqueModelId>)
) & {
  /** Opens the list. */
  trigger: ReactElement<{ 'data-ui'?: string }>
  /** Only these are listed. Keep its identity. */
  filter?: (model: Model) => boolean
  onOpenChange?: (isOpen: boolean) => void
  /** Opens the list, too. */
  shortcut?: CommandId
  showTagFilter?: boolean
  prioritizedProviderIds?: readonly string[]
  /** The user goes to the settings of a provider. */
  onSettingsNavigate?: () => void
} & Pick<ComponentProps<typeof SelectorShell>, 'side' | 'align' | 'mountStrategy'>

const HEADER_HEIGHT = 28
const ROW_HEIGHT = 36
/** What is said in place of a list, with its button. */
const ADVICE_HEIGHT = 112
const SCROLL_REST_MS = 150

/** The one way to choose a model, everywhere. */
export function ModelSelector({
  selectionType = 'model',
  multiple = false,
  value,
  onSelect,
  noneOptionLabel,
  trigger,
  filter,
  onOpenChange,
  shortcut,
  showTagFilter = false,
  prioritizedProviderIds,
  onSettingsNavigate,
  ...placement
}: ModelSelectorProps) {
  const { t } = useTranslation()
  const listId = useId()
  const [isOpen, setIsOpen] = useState(false)
  const [isNear, setIsNear] = useState(false)
  const [search, setSearch] = useState('')
  const [movedKey, setMovedKey] = useState<string | null>(null)
  const [isMultiSelect, setIsMultiSelect] = useState(false)
  const { selectedTags, toggleTag, resetTags, matchesTags } = useModelTagFilter()
  const list = useRef<VirtualListHandle>(null)

  const { pinnedIds, togglePin, isLoading: arePinsLoading } = usePins('model', { enabled: isOpen || isNear })
  const { candidates, isLoading } = useCandidates(isOpen || isNear, filter, prioritizedProviderIds)
  const groups = useMemo(() => {
    const matching = selectedTags.length
      ? candidates.filter(({ model, provider }) => matchesTags(model, provider))
      : candidates
    return groupModels(matching, pinnedIds)
  }, [candidates, pinnedIds, selectedTags, matchesTags])
  const items = useMemo(() => buildModelList(groups, search), [groups, search])
  const rows = useMemo(() => items.filter((item) => item.type === 'model'), [items])
  const places = useMemo(() => namePlaces(items), [items])
  /** As high as the whole list: it doesn't shrink below the pointer of someone who searches. */
  const fullHeight = useMemo(() => {
    if (candidates.length === 0) return ADVICE_HEIGHT
    const groups = new Set(candidates.map(({ provider }) => provider.id)).size
    return Math.max(candidates.length, 2) * ROW_HEIGHT + groups * HEADER_HEIGHT
  }, [candidates])

  const selectedIds = useSelectedIds({ multiple, selectionType, value })
  const selected = useMemo(() => new Set<string>(selectedIds), [selectedIds])
  const start = search ? rows[0] : (rows.find(({ modelId }) => selected.has(modelId)) ?? rows[0])
  const focused = rows.find(({ key }) => key === movedKey) ?? start

  const changeOpen = (next: boolean) => {
    if (next === isOpen) return
    if (next) {
      setSearch('')
      setMovedKey(null)
      resetTags()
      setIsMultiSelect(multiple && selectedIds.length > 1)
    }
    setIsNear(next)
    setIsOpen(next)
    onOpenChange?.(next)
  }

  const answer = (ids: readonly UniqueModelId[]) => {
    const byId = new Map(candidates.map(({ model }) => [model.id, model]))
    const answers = selectionType === 'id' ? ids : ids.flatMap((id) => byId.get(id) ?? [])
    // The union of all props keeps value and answer together; taken apart, they no longer know of each other.
    ;(onSelect as (chosen: unknown) => void)(multiple ? answers : answers[0])
  }
  const choose = ({ modelId }: ModelItem) => {
    if (isMultiSelect) {
      answer(selected.has(modelId) ? selectedIds.filter((id) => id !== modelId) : [...selectedIds, modelId])
      return
    }
    changeOpen(false)
    answer([modelId])
  }
  const goToSettings = (provider?: Provider) => {
    changeOpen(false)
    onSettingsNavigate?.()
    openRoute('/settings/provider', provider ? { id: provider.id } : {})
  }
  const latest = useLatest({ choose, togglePin, goToSettings })
  const goToSettingsStable = useCallback(
    (provider?: Provider) => latest.current.goToSettings(provider),
    [latest],
  )
  const chooseStable = useCallback((item: ModelItem) => latest.current.choose(item), [latest])
  const pin = useCallback(
    (modelId: UniqueModelId) =>
      void latest.current
        .togglePin(modelId)
        .catch((error: unknown) => toast.error(formatErrorMessage(error))),
    [latest],
  )
  const scrolledAt = useRef(0)
  const isScrolled = useRef(false)
  const hover = useCallback((item: ModelItem) => {
    // Rows that scroll by below a resting pointer are not meant.
    if (performance.now() - scrolledAt.current > SCROLL_REST_MS) setMovedKey(item.key)
  }, [])

  useModelListKeyboardNav({
    isOpen,
    items: rows,
    focusedKey: focused?.key ?? null,
    onClose: () => changeOpen(false),
    onFocus: (item) => {
      setMovedKey(item.key)
      scrolledAt.current = performance.now()
      list.current?.scrollToIndex(items.indexOf(item))
    },
    onSelect: choose,
  })

  useEffect(() => (isOpen ? prepareSearch(candidates) : undefined), [isOpen, candidates])
  const startIndex = start ? items.indexOf(start) : -1
  useEffect(() => {
    if (isOpen && !isLoading && startIndex > 0) list.current?.scrollToIndex(startIndex, { align: 'center' })
    // oxlint-disable-next-line react-hooks/exhaustive-deps -- later changes of the list leave it where it is.
  }, [isOpen, isLoading])
  useEffect(() => {
    const element = list.current?.scrollElement
    // Setting it asks for the layout of the whole page, which costs more than the search.
    if (!isScrolled.current) return
    isScrolled.current = false
    element?.scrollTo({ top: 0 })
  }, [search, selectedTags])

  const bottomActions: SelectorBottomAction[] = []
  if (noneOptionLabel !== undefined)
    bottomActions.push({
      type: 'selectable',
      selected: selectedIds.length === 0,
      icon: <CircleOffIcon aria-hidden />,
      label: noneOptionLabel,
      onClick: () => {
        changeOpen(false)
        answer([])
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
        if (isMultiSelect && selectedIds.length > 1) answer(selectedIds.slice(0, 1))
        setIsMultiSelect(!isMultiSelect)
      },
    })

  return (
    <>
      {shortcut && <OpeningCommand command={shortcut} onRun={() => changeOpen(true)} />}
      <SelectorShell
        {...placement}
        open={isOpen}
        onOpenChange={changeOpen}
        trigger={trigger}
        onApproach={() => setIsNear(true)}
        label={t('common.model')}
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
          showTagFilter && <TagFilter candidates={candidates} selected={selectedTags} onToggle={toggleTag} />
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
        className="w-90"
      >
        {({ portalContainer }) =>
          items.length > 0 ? (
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
              overscan={search ? 1 : 6}
              onScroll={({ currentTarget }) => {
                scrolledAt.current = performance.now()
                isScrolled.current = currentTarget.scrollTop > 0
              }}
            >
              {(item) =>
                item.type === 'group' ? (
                  <GroupHeader header={item} onSettings={goToSettingsStable} />
                ) : (
                  <ModelRow
                    item={item}
                    id={`${listId}-${item.key}`}
                    isFocused={item === focused}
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
                {t(candidates.length ? 'models.no_matches' : 'models.none_offered')}
                {candidates.length === 0 && (
                  <Button
                    variant="outline"
                    size="sm"
                    className="mx-auto mt-3 flex"
                    onClick={() => goToSettings()}
                  >
                    {t('models.go_to_services')}
                  </Button>
                )}
              </div>
            )
          )
        }
      </SelectorShell>
    </>
  )
}

/** A row takes another model when the list narrows: new ones for each letter would take longer than a frame. */
function namePlaces(items: readonly ModelListItem[]): string[] {
  const counts = { group: 0, model: 0 }
  return items.map(({ type }) => `${type}:${counts[type]++}`)
}

function OpeningCommand({ command, onRun }: { command: CommandId; onRun: () => void }) {
  useCommandHandler(command, onRun)
  return null
}

/** What can be chosen: the models of all services that are switched on and set up. */
function useCandidates(
  isWanted: boolean,
  filter: ((model: Model) => boolean) | undefined,
  priorityIds: readonly string[] | undefined,
) {
  const { models, isLoading: areModelsLoading } = useModels({ enabled: true }, { fetchEnabled: isWanted })
  const { providers, isLoading: areProvidersLoading } = useProviders({ enabled: true }, { enabled: isWanted })
  const candidates = useMemo(() => {
    const connected = providers.filter(
      (provider) =>
        hasAddress(provider) || isLoginBasedProvider(provider) || provider.id === LOCAL_EMBEDDING_PROVIDER_ID,
    )
    const listed = models.filter((model) => !model.isHidden && (!filter || filter(model)))
    return collectCandidates(listed, sortProvidersByPriority(connected, priorityIds), getProviderDisplayName)
  }, [models, providers, filter, priorityIds])
  return { candidates, isLoading: areModelsLoading || areProvidersLoading }
}

function useSelectedIds({
  multiple,
  selectionType,
  value,
}: Parameters<typeof normalizeSelectedIdsFromValue>[0]): UniqueModelId[] {
  const input = { multiple, selectionType, value }
  const warning = getMalformedSelectionWarning(input)
  const message = warning?.message
  const latest = useLatest(warning)
  useEffect(() => {
    if (message) logger.warn(message, latest.current?.context)
  }, [message, latest])
  const ids = normalizeSelectedIdsFromValue(input)
  const key = ids.join('\n')
  // oxlint-disable-next-line react-hooks/exhaustive-deps -- the same ids stay the same list.
  return useMemo(() => ids, [key])
}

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
  const { t } = useTranslation()
  return (
    <IconButton label={t('navigate.provider_settings')} className="size-6" tabIndex={-1} onClick={onClick}>
      <Settings2Icon aria-hidden />
    </IconButton>
  )
})

function TagFilter({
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
}
