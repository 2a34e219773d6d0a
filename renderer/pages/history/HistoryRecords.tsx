import { ChevronDownIcon, PinIcon, PinOffIcon, Trash2Icon, XIcon } from 'lucide-react'
import { type ReactNode, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { CommandContextMenu } from '@renderer/command'
import {
  actionsToCommandMenuExtraItems,
  type ResolvedAction,
  runResolvedAction,
} from '@renderer/components/action-menus'
import type { EntitySelectorProps } from '@renderer/components/assistants/selector'
import { getResourceTimeBucket } from '@renderer/components/conversation-list'
import {
  Button,
  Checkbox,
  cn,
  DynamicVirtualList,
  EmptyState,
  IconButton,
  OptionSelect,
  popup,
  SearchInput,
  NoResults,
} from '@renderer/components/kit'
import { formatDayShort, formatMomentShort, labelled } from '@renderer/i18n/formats'
import { tellFailure } from '@renderer/services/tellFailure'

import { filterHistoryRecords, findRecordAfterDeletion, type HistoryRecord } from './historyRecord'

/** What the page of a history hands on to its table. */
export interface HistoryPlace {
  activeId?: string
  /** Stays with the history when a conversation goes away. */
  onShow: (id: string | undefined) => void
  onOpen: (id: string) => void
  onClose: () => void
  /** Before the search. */
  toolbarLeading?: ReactNode
}

interface HistoryRecordsProps extends HistoryPlace {
  records: readonly HistoryRecord[]
  isLoading?: boolean
  searchPlaceholder: string
  /** Names the filter while none is chosen, and one that has no conversation. */
  sourceLabels: { any: string; unknown: string }
  renderSourceSelector: (selector: Pick<EntitySelectorProps, 'value' | 'onChange' | 'trigger'>) => ReactNode
  statusOptions?: readonly { value: string; label: string }[]
  /** The menu of a row. Who removes the conversation with it calls `onRemoved`. */
  getActions: (id: string, onRemoved: () => void) => readonly ResolvedAction[]
  onTogglePin: (id: string) => Promise<unknown>
  deletion: { getTitle: (count: number) => string; content: string; run: (ids: string[]) => Promise<unknown> }
  /** Draws the button that moves the chosen ones; `onMoved` ends the choice. */
  renderMove?: (ids: string[], onMoved: () => void) => ReactNode
}

const ROW_HEIGHT = 44
const ALL = 'all'

/** All conversations in a table: found, opened, pinned, and several deleted or moved at once. */
export function HistoryRecords({
  records,
  activeId,
  isLoading = false,
  searchPlaceholder,
  toolbarLeading,
  sourceLabels,
  renderSourceSelector,
  statusOptions,
  getActions,
  onTogglePin,
  deletion,
  renderMove,
  onShow,
  onOpen,
  onClose,
}: HistoryRecordsProps) {
  const { t } = useTranslation()
  const [text, setText] = useState('')
  const [sourceId, setSourceId] = useState<string>()
  const [status, setStatus] = useState(ALL)
  const [chosen, setChosen] = useState<ReadonlySet<string>>(new Set())
  const shown = useMemo(
    () => filterHistoryRecords(records, { text, sourceId, status: status === ALL ? undefined : status }),
    [records, text, sourceId, status],
  )

  const source = records.find((record) => record.source.id === sourceId)?.source

  // What is pinned is kept; what is out of sight isn't meant.
  const choosable = shown.filter(({ isPinned }) => !isPinned).map(({ id }) => id)
  const ids = choosable.filter((id) => chosen.has(id))
  const choose = (changed: readonly string[], isChosen: boolean) => {
    const next = new Set(chosen)
    for (const id of changed) {
      if (isChosen) next.add(id)
      else next.delete(id)
    }
    setChosen(next)
  }
  const clear = () => setChosen(new Set())

  const tell = (error: unknown) => tellFailure(error, 'chat.message.actions.failed')
  const showAfter = (deletedIds: string[]) => {
    if (activeId && deletedIds.includes(activeId)) {
      onShow(findRecordAfterDeletion(records, deletedIds, activeId)?.id)
    }
  }
  const remove = async (removed: string[]) => {
    const only = removed.length === 1 && records.find(({ id }) => id === removed[0])
    const isSure = await popup.confirmDeletion({
      title: only ? t('common.delete_question', { name: only.title }) : deletion.getTitle(removed.length),
      content: deletion.content,
    })
    if (!isSure) return
    try {
      await deletion.run(removed)
      showAfter(removed)
      choose(removed, false)
    } catch (error) {
      tell(error)
    }
  }
  return (
    <section
      data-ui="history.records-view.history-records-view"
      aria-label={t('history.records.shortTitle')}
      className="@container flex size-full flex-col"
    >
      <div className="flex h-(--navbar-height) shrink-0 items-center gap-2 px-4">
        {toolbarLeading}
        <SearchInput
          autoFocus
          size="sm"
          value={text}
          placeholder={searchPlaceholder}
          onValueChange={setText}
        />
        <span className="flex shrink-0 items-center">
          {renderSourceSelector({
            value: sourceId,
            onChange: setSourceId,
            trigger: (
              <Button variant="ghost" size="sm" className="max-w-48 font-normal">
                {source?.icon}
                <span className="truncate">
                  {source?.label ?? (sourceId ? sourceLabels.unknown : sourceLabels.any)}
                </span>
                <ChevronDownIcon aria-hidden size={14} className="text-icon" />
              </Button>
            ),
          })}
          {sourceId && (
            <IconButton label={t('common.clear')} onClick={() => setSourceId(undefined)}>
              <XIcon aria-hidden />
            </IconButton>
          )}
        </span>
        {statusOptions && (
          <OptionSelect
            size="sm"
            aria-label={t('history.records.filter.statusLabel')}
            className="w-36"
            value={status}
            placeholder={t('history.records.filter.statusPlaceholder')}
            options={[{ value: ALL, label: t('common.all') }, ...statusOptions]}
            onValueChange={setStatus}
          />
        )}
        <IconButton label={t('common.close')} onClick={onClose}>
          <XIcon aria-hidden />
        </IconButton>
      </div>
      <div
        role="table"
        aria-label={t('history.records.shortTitle')}
        aria-rowcount={shown.length + 1}
        className="flex min-h-0 flex-1 flex-col"
      >
        <div
          role="row"
          className="flex h-10 shrink-0 items-center gap-3 border-b px-5 text-xs text-muted-foreground"
        >
          <span role="columnheader" className="flex w-5 shrink-0">
            <Checkbox
              size="sm"
              aria-label={t('files.select_all')}
              disabled={choosable.length === 0}
              checked={ids.length > 0 && (ids.length === choosable.length || 'indeterminate')}
              onCheckedChange={(isChosen) => choose(choosable, isChosen === true)}
            />
          </span>
          {ids.length > 0 ? (
            <span role="cell" className="flex flex-1 items-center gap-2">
              <span className="mr-2">{t('history.records.selected', { count: ids.length })}</span>
              {renderMove?.(ids, clear)}
              <Button variant="ghost" size="xs" className="text-destructive" onClick={() => void remove(ids)}>
                {t('history.records.bulkDelete')}
              </Button>
            </span>
          ) : (
            <>
              <span role="columnheader" className="min-w-0 flex-1">
                {t('history.records.table.title')}
              </span>
              <span role="columnheader" className="w-44 @max-xl:hidden">
                {t('history.records.table.source')}
              </span>
              <span role="columnheader" className="w-28 text-right">
                {t('history.records.table.time')}
              </span>
              <span className="w-16" />
            </>
          )}
        </div>
        {shown.length > 0 ? (
          <div role="rowgroup" className="min-h-0 flex-1">
            <DynamicVirtualList
              list={shown}
              getItemKey={(index) => shown[index]!.id}
              estimateSize={() => ROW_HEIGHT}
              overscan={8}
              className="pb-4"
            >
              {(record) => (
                <HistoryRecordRow
                  record={record}
                  isActive={record.id === activeId}
                  isChosen={chosen.has(record.id)}
                  onChosenChange={(isChosen) => choose([record.id], isChosen)}
                  getActions={() => getActions(record.id, () => showAfter([record.id]))}
                  onOpen={() => onOpen(record.id)}
                  onTogglePin={() => void onTogglePin(record.id).catch(tell)}
                  onDelete={() => void remove([record.id])}
                />
              )}
            </DynamicVirtualList>
          </div>
        ) : (
          !isLoading && <EmptyState compact preset="no-result" title={<NoResults />} />
        )}
      </div>
    </section>
  )
}

interface HistoryRecordRowProps {
  record: HistoryRecord
  isActive: boolean
  isChosen: boolean
  onChosenChange: (isChosen: boolean) => void
  getActions: () => readonly ResolvedAction[]
  onOpen: () => void
  onTogglePin: () => void
  onDelete: () => void
}

function HistoryRecordRow({
  record: { title, updatedAt, isPinned, source },
  isActive,
  isChosen,
  onChosenChange,
  getActions,
  onOpen,
  onTogglePin,
  onDelete,
}: HistoryRecordRowProps) {
  const { t } = useTranslation()
  const Pin = isPinned ? PinOffIcon : PinIcon
  const pinLabel = isPinned ? t('chat.topics.unpin') : t('chat.topics.pin')
  const day = getResourceTimeBucket(updatedAt)
  const time =
    day === 'yesterday'
      ? t('common.yesterday')
      : day === 'today'
        ? formatMomentShort(updatedAt)
        : formatDayShort(updatedAt)
  return (
    <CommandContextMenu
      location="webcontents.context"
      getExtraItems={() => actionsToCommandMenuExtraItems(getActions(), runResolvedAction)}
    >
      <div
        role="row"
        data-ui="history.record-row"
        aria-selected={isChosen}
        className={cn(
          'group/row flex h-11 items-center gap-3 border-b px-5 text-sm hover:bg-accent/50',
          isActive && 'bg-accent',
        )}
      >
        <span role="cell" className="flex w-5 shrink-0">
          <Checkbox
            size="sm"
            aria-label={labelled(t('common.select'), title)}
            disabled={isPinned}
            checked={isChosen && !isPinned}
            onCheckedChange={(next) => onChosenChange(next === true)}
          />
        </span>
        <span role="cell" className="min-w-0 flex-1">
          <button
            type="button"
            aria-current={isActive ? 'page' : undefined}
            className="block h-11 w-full truncate text-left"
            onClick={onOpen}
          >
            {title}
          </button>
        </span>
        <span
          role="cell"
          className="flex w-44 items-center gap-2 truncate text-muted-foreground @max-xl:hidden"
        >
          {source.icon}
          <span className="truncate">{source.label}</span>
        </span>
        <span role="cell" className="w-28 text-right whitespace-nowrap text-muted-foreground tabular-nums">
          {time || t('history.records.table.emptyValue')}
        </span>
        <span
          role="cell"
          className={cn(
            'flex w-16 justify-end',
            !isPinned && 'opacity-0 group-focus-within/row:opacity-100 group-hover/row:opacity-100',
          )}
        >
          <IconButton label={pinLabel} aria-label={labelled(pinLabel, title)} onClick={onTogglePin}>
            <Pin aria-hidden />
          </IconButton>
          <IconButton
            label={t('common.delete')}
            aria-label={labelled(t('common.delete'), title)}
            onClick={onDelete}
          >
            <Trash2Icon aria-hidden />
          </IconButton>
        </span>
      </div>
    </CommandContextMenu>
  )
}
