import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'

import { ReadFailure } from '../error/ReadFailure'
import { Scrollbar, SearchInput, Skeleton } from '../kit'

interface ResourceGridProps {
  title?: string
  toolbarLeading?: ReactNode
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

const columns = 'grid grid-cols-[repeat(auto-fill,minmax(min(15rem,100%),1fr))] gap-3'

/** A toolbar, and below it a card for everything there is. */
export function ResourceGrid({
  title,
  toolbarLeading,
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
            <div className="w-52 max-w-full @max-2xl:w-36" data-ui="resource-catalog.search-input">
              <SearchInput
                size="sm"
                value={search}
                aria-label={t('common.search')}
                placeholder={t('common.search')}
                clearLabel={t('common.clear')}
                onChange={(event) => onSearch(event.target.value)}
                onClear={() => onSearch('')}
              />
            </div>
            {actions}
          </>
        )}
      </header>
      {error ? (
        <ReadFailure error={error} onRetry={onRetry} />
      ) : (
        <Scrollbar className="min-h-0 flex-1">
          <div className="mx-auto flex min-h-full w-full max-w-5xl flex-col gap-3 px-4 pt-2 pb-10">
            {filter}
            {isLoading ? (
              <ResourceGridLoadingState />
            ) : children.length ? (
              <ul className={columns}>{children}</ul>
            ) : (
              empty
            )}
          </div>
        </Scrollbar>
      )}
    </section>
  )
}

const PLACEHOLDERS = 12

const ResourceGridLoadingState = () => (
  <div data-ui="resource-catalog.grid-loading-state.resource-grid-loading" aria-busy className={columns}>
    {Array.from({ length: PLACEHOLDERS }, (_, index) => (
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
