import { getKnowledgeItemDisplayTitle, type KnowledgeItem } from '@shared/data/knowledge'
import { ChevronRightIcon, RotateCwIcon } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import { ReadFailure } from '@renderer/components/error/ReadFailure'
import { Button, cn, DynamicVirtualList, EmptyState } from '@renderer/components/kit'
import { useKnowledgeItems, useReindexKnowledgeItem } from '@renderer/hooks/knowledge'
import { telling } from '@renderer/services/tellFailure'

import type { SourceAdder } from '../sources/useAddSources'
import { DataSourceEmptyState } from './DataSourceEmptyState'
import { ItemRow } from './ItemRow'
import { type ItemViewKind, useItemMenu } from './useItemMenu'

interface ItemListProps {
  baseId: string
  adder: SourceAdder
  /** False: the base can't take anything in. */
  canAdd: boolean
  /** The open folder, below those that it lies in. */
  folders: readonly KnowledgeItem[]
  onFoldersChange: (folders: KnowledgeItem[]) => void
  onOpenView: (kind: ItemViewKind, item: KnowledgeItem) => void
}

/** Starts loading before the end is in sight. */
const LOAD_AHEAD = 600

export function ItemList({ baseId, adder, canAdd, folders, onFoldersChange, onOpenView }: ItemListProps) {
  const { t } = useTranslation()
  const folder = folders.at(-1)
  const { items, isLoading, error, hasMore, loadMore, refresh } = useKnowledgeItems(
    baseId,
    folder?.id ?? null,
  )
  const { reindexItems, isReindexing } = useReindexKnowledgeItem(baseId)
  const { getMenu, preview } = useItemMenu(baseId, { canAdd, onOpenView })
  const [isDropTarget, setIsDropTarget] = useState(false)
  const failed = items.filter(({ status }) => status === 'failed')
  const isEmpty = !isLoading && items.length === 0

  const open = (item: KnowledgeItem) => {
    if (item.type === 'directory') onFoldersChange([...folders, item])
    else if (item.type === 'note') onOpenView('note', item)
    else void preview(item)
  }
  const drop = canAdd && {
    onDragOver: (event: React.DragEvent) => {
      event.preventDefault()
      setIsDropTarget(true)
    },
    onDragLeave: ({ currentTarget, relatedTarget }: React.DragEvent) => {
      if (!currentTarget.contains(relatedTarget as Node | null)) setIsDropTarget(false)
    },
    onDrop: (event: React.DragEvent) => {
      event.preventDefault()
      setIsDropTarget(false)
      void adder.drop(event.dataTransfer)
    },
  }
  return (
    <div
      {...drop}
      className={cn(
        'flex min-h-0 flex-1 flex-col',
        isDropTarget && 'bg-primary/5 ring-2 ring-primary ring-inset',
      )}
    >
      {(folder || failed.length > 0) && (
        <div className="flex h-9 shrink-0 items-center gap-2 px-5">
          <FolderPath folders={folders} onChange={onFoldersChange} />
          {canAdd && failed.length > 0 && (
            <Button
              variant="ghost"
              size="sm"
              loading={isReindexing}
              onClick={() => void telling(reindexItems)(failed.map(({ id }) => id))}
            >
              <RotateCwIcon aria-hidden size={14} />
              {t('knowledge.data_source.actions.reindex_failed')}
            </Button>
          )}
        </div>
      )}
      {error ? (
        <ReadFailure error={error} onRetry={refresh} />
      ) : isEmpty ? (
        folder ? (
          <EmptyState title={t('knowledge.data_source.empty_folder')} />
        ) : (
          canAdd && <DataSourceEmptyState onAddSource={adder.start} />
        )
      ) : (
        <DynamicVirtualList
          list={items}
          getItemKey={(index) => items[index]!.id}
          estimateSize={() => 52}
          className="min-h-0 flex-1 px-2 pb-4"
          onScroll={({ currentTarget: { scrollHeight, scrollTop, clientHeight } }) => {
            if (hasMore && scrollHeight - scrollTop - clientHeight < LOAD_AHEAD) void loadMore()
          }}
        >
          {(item) => <ItemRow item={item} getMenu={() => getMenu(item)} onOpen={() => open(item)} />}
        </DynamicVirtualList>
      )}
    </div>
  )
}

interface FolderPathProps {
  folders: readonly KnowledgeItem[]
  onChange: (folders: KnowledgeItem[]) => void
}

/** The way to the open folder, and back. */
function FolderPath({ folders, onChange }: FolderPathProps) {
  const { t } = useTranslation()
  if (folders.length === 0) return <span className="flex-1" />
  const names = [t('knowledge.data_source.all_sources'), ...folders.map(getKnowledgeItemDisplayTitle)]
  return (
    <nav aria-label={t('knowledge.data_source.types.directory')} className="flex min-w-0 flex-1 items-center">
      {names.map((name, depth) => (
        <span key={depth} className="flex min-w-0 items-center">
          {depth > 0 && <ChevronRightIcon aria-hidden size={14} className="shrink-0 text-icon" />}
          <Button
            variant="ghost"
            size="sm"
            dir="auto"
            title={name}
            aria-current={depth === folders.length ? 'location' : undefined}
            className="min-w-0 shrink px-1.5 font-normal"
            onClick={() => onChange(folders.slice(0, depth))}
          >
            <span className="truncate">{name}</span>
          </Button>
        </span>
      ))}
    </nav>
  )
}
