import type { KnowledgeChunk } from '@shared/data/knowledge'
import { toError } from '@shared/utils/errorMessage'
import { useCallback, useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { ReadFailure } from '@renderer/components/error/ReadFailure'
import { cn, DynamicVirtualList, EmptyState } from '@renderer/components/kit'
import { ipcApi } from '@renderer/services/ipcApi'

const LOAD_AHEAD = 800

/** The pieces in which an item is searched. */
export function ChunkList({ itemId }: { itemId: string }) {
  const { t } = useTranslation()
  const { chunks, isEmpty, error, loadMore } = useItemChunks(itemId)
  if (error && chunks.length === 0) return <ReadFailure error={error} onRetry={loadMore} />
  if (isEmpty) return <EmptyState compact title={t('knowledge.data_source.failure.no_text')} />
  return (
    <DynamicVirtualList
      list={chunks}
      getItemKey={(index) => chunks[index]!.id}
      estimateSize={() => 92}
      className="min-h-0 flex-1 px-5 pb-6"
      aria-label={t('knowledge.data_source.actions.view_chunks')}
      onScroll={({ currentTarget: { scrollHeight, scrollTop, clientHeight } }) => {
        if (scrollHeight - scrollTop - clientHeight < LOAD_AHEAD) void loadMore()
      }}
    >
      {(chunk) => <ItemChunkCard chunk={chunk} />}
    </DynamicVirtualList>
  )
}

function ItemChunkCard({ chunk: { content, metadata } }: { chunk: KnowledgeChunk }) {
  const { t } = useTranslation()
  const [isOpen, setIsOpen] = useState(false)
  return (
    <div className="mx-auto max-w-180 pb-2">
      <button
        type="button"
        data-ui="knowledge.item-chunk-card"
        aria-expanded={isOpen}
        className="flex w-full flex-col gap-1.5 rounded-lg border px-3 py-2.5 text-left text-sm select-text hover:border-foreground/25"
        onClick={() => setIsOpen(!isOpen)}
      >
        <span className="flex items-center gap-2 text-xs text-muted-foreground tabular-nums">
          <span className="rounded bg-muted px-1.5 py-px text-foreground">{metadata.chunkIndex + 1}</span>
          {metadata.tokenCount} {t('knowledge.rag.tokens_unit')}
        </span>
        <span dir="auto" className={cn('wrap-anywhere', isOpen ? 'whitespace-pre-wrap' : 'line-clamp-2')}>
          {content}
        </span>
      </button>
    </div>
  )
}

/** Reads them part by part. The item stays the same as long as the list is shown. */
function useItemChunks(itemId: string) {
  const [chunks, setChunks] = useState<readonly KnowledgeChunk[]>([])
  const [isEmpty, setIsEmpty] = useState(false)
  const [error, setError] = useState<Error>()
  const progress = useRef({ offset: 0, total: Infinity, isLoading: false })

  const loadMore = useCallback(async () => {
    const { current: state } = progress
    if (state.isLoading || state.offset >= state.total) return
    state.isLoading = true
    try {
      const range = { itemId, offset: state.offset }
      const { items, total } = await ipcApi.request('knowledge.list_item_chunks', range)
      state.offset += items.length
      state.total = items.length > 0 ? total : state.offset
      setChunks((known) => [...known, ...items])
      setIsEmpty(total === 0)
      setError(undefined)
    } catch (failure) {
      setError(toError(failure))
    } finally {
      state.isLoading = false
    }
  }, [itemId])
  useEffect(() => void loadMore(), [loadMore])
  return { chunks, isEmpty, error, loadMore }
}
