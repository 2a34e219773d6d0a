import { XIcon } from 'lucide-react'
import { type CSSProperties, type ReactNode, useCallback, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { ReadFailure } from '../../error/ReadFailure'
import { DynamicVirtualList, IconButton, SearchInput, Skeleton } from '../../kit'

interface ResourceGridProps {
  title?: string
  toolbarLeading?: ReactNode
  onClose?: () => void
  /** What can be added. */
  actions: ReactNode
  search: string
  onSearch: (search: string) => void
  /** Stands between the toolbar and the cards. */
  filter?: ReactNode
  isLoading: boolean
  error?: Error
  onRetry: () => Promise<unknown>
  /** Shown when there is no card. */
  empty: ReactNode
  /** The cards. */
  children: readonly ReactNode[]
}

/** A toolbar, and below it a card for everything there is. */
export function ResourceGrid({
  title,
  toolbarLeading,
  onClose,
  actions,
  search,
  onSearch,
  filter,
  isLoading,
  error,
  onRetry,
  empty,
  children,
}: ResourceGridProps) {
  const { t } = useTranslation()
  const [columnCount, measure] = useGridColumnCount()
  const grid = { gridTemplateColumns: `repeat(${columnCount}, minmax(0, 1fr))` }
  const rows = Array.from({ length: Math.ceil(children.length / columnCount) }, (_, index) =>
    children.slice(index * columnCount, (index + 1) * columnCount),
  )
  return (
    <section
      data-ui="resource-catalog.view"
      aria-label={title}
      className="@container flex h-full min-w-0 flex-1 flex-col"
    >
      <header className="flex min-h-11 shrink-0 flex-wrap items-center gap-2 px-4 py-1.5">
        {toolbarLeading}
        <h1 className="min-w-0 grow truncate text-[15px] font-semibold">{title}</h1>
        {!error && (
          <>
            <div className="w-52 max-w-full @max-5xl:w-36" data-ui="resource-catalog.search-input">
              <SearchInput
                // In the place of a conversation it was opened from a menu, at which the keyboard would stay.
                autoFocus={onClose !== undefined}
                size="sm"
                value={search}
                placeholder={t('common.search')}
                onValueChange={onSearch}
              />
            </div>
            {actions}
          </>
        )}
        {onClose && (
          <IconButton label={t('common.close')} onClick={onClose}>
            <XIcon aria-hidden />
          </IconButton>
        )}
      </header>
      {error ? (
        <ReadFailure error={error} onRetry={onRetry} />
      ) : (
        <div ref={measure} className="min-h-0 flex-1">
          {!isLoading && rows.length > 0 ? (
            <DynamicVirtualList
              role="list"
              list={rows}
              estimateSize={() => ROW_HEIGHT}
              header={filter && <div className={`${column} pt-2 pb-1`}>{filter}</div>}
              className="pt-2 pb-10"
            >
              {(row) => (
                <div className={`${column} grid gap-3 pb-3`} style={grid}>
                  {row}
                </div>
              )}
            </DynamicVirtualList>
          ) : (
            <div className={`${column} flex h-full flex-col gap-3 overflow-hidden pt-2`}>
              {filter}
              {isLoading ? <ResourceGridLoadingState columnCount={columnCount} style={grid} /> : empty}
            </div>
          )}
        </div>
      )}
    </section>
  )
}

const column = 'mx-auto w-full max-w-5xl px-4'
const PADDING = 32
const MAX_WIDTH = 1024
const GAP = 12
const CARD_WIDTH = 240
const ROW_HEIGHT = 124

/** As many columns as there is room for. */
function useGridColumnCount(): [count: number, measure: (box: HTMLElement | null) => (() => void) | void] {
  const [count, setCount] = useState(1)
  const measure = useCallback((box: HTMLElement | null) => {
    if (!box) return
    const update = () => {
      const width = Math.min(box.clientWidth, MAX_WIDTH) - PADDING
      setCount(Math.max(1, Math.floor((width + GAP) / (CARD_WIDTH + GAP))))
    }
    update()
    const observer = new ResizeObserver(update)
    observer.observe(box)
    return () => observer.disconnect()
  }, [])
  return [count, measure]
}

const ResourceGridLoadingState = ({ columnCount, style }: { columnCount: number; style: CSSProperties }) => (
  <div
    data-ui="resource-catalog.grid-loading-state.resource-grid-loading"
    aria-busy
    className="grid gap-3"
    style={style}
  >
    {Array.from({ length: columnCount * 4 }, (_, index) => (
      <div key={index} className="flex h-28 gap-3 rounded-xl border bg-card p-3.5">
        <Skeleton className="size-9 shrink-0 rounded-lg" />
        <div className="flex flex-1 flex-col gap-2 pt-1">
          <Skeleton className="h-3.5 w-2/3" />
          <Skeleton className="h-3 w-full" />
        </div>
      </div>
    ))}
  </div>
)
