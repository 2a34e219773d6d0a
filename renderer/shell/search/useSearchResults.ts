import type { ContentSearchResult, ContentSource, SearchedEntity } from '@shared/data/search'
import { useEffect, useMemo, useState } from 'react'

import { useQuery } from '@renderer/hooks/dataApi'
import { dataApiService } from '@renderer/services/dataApi/DataApiService'
import { EVENT_NAMES, EventEmitter } from '@renderer/services/EventEmitter'

import { findPage } from '../tabs/pages'
import type { MessageSearchResult, MessageSourceFilter } from './types'

const RESULTS_PER_TYPE = 50
/** So many more come with each press on the last row. */
export const MESSAGES_PER_PAGE = 50
/** Names are there with each letter. Messages take longer to read: they wait until the typing pauses. */
const TYPING_PAUSE_MS = 100

/** What can be opened in this version. */
export function listSearchableEntities(): SearchedEntity[] {
  const hasEditDialog = EventEmitter.listenerCount(EVENT_NAMES.OPEN_RESOURCE_EDIT_DIALOG) > 0
  const hasAgents = findPage('/app/agents') !== undefined
  const isOffered: Record<SearchedEntity, boolean> = {
    topic: true,
    session: hasAgents,
    assistant: hasEditDialog,
    agent: hasEditDialog && hasAgents,
    'knowledge-base': findPage('/app/knowledge') !== undefined,
  }
  return (Object.keys(isOffered) as SearchedEntity[]).filter((type) => isOffered[type])
}

interface EntitySearch {
  query: string
  types: SearchedEntity[]
  updatedAtFrom: string | undefined
}

export function useEntitySearch({ query, types, updatedAtFrom }: EntitySearch) {
  const q = query.trim()
  return useQuery('/search/entities', {
    query: { q, types, updatedAtFrom, limitPerType: RESULTS_PER_TYPE },
    enabled: q !== '',
    fetchOptions: { dedupingInterval: 0 },
  })
}

const SOURCES: Record<MessageSourceFilter, ContentSource[] | undefined> = {
  all: undefined,
  topic: ['topic-message'],
  session: ['session-message'],
}

interface MessageSearch {
  query: string
  source: MessageSourceFilter
  createdAtFrom: string | undefined
  enabled: boolean
}

/** Messages by what they say, newest first, page by page. */
export function useMessageSearch({ query, source, createdAtFrom, enabled }: MessageSearch) {
  const q = useSettled(query.trim())
  const sources = SOURCES[source]
  const search = { q, sources, createdAtFrom, limitPerSource: MESSAGES_PER_PAGE }
  const {
    data: first,
    isRefreshing,
    error,
    refetch,
  } = useQuery('/search/messages', {
    query: search,
    enabled: enabled && q !== '',
    fetchOptions: { dedupingInterval: 0 },
  })
  const [later, setLater] = useState<{ first: typeof first; pages: ContentSearchResult[] }>()
  const [isLoadingMore, setIsLoadingMore] = useState(false)
  const pages = useMemo(() => {
    if (!first || q === '') return []
    return later?.first === first ? [first, ...later.pages] : [first]
  }, [first, later, q])

  const items = useMemo(
    () =>
      pages
        .flatMap((page) => page.groups.flatMap((group): MessageSearchResult[] => group.items))
        .toSorted((a, b) => Date.parse(b.createdAt) - Date.parse(a.createdAt)),
    [pages],
  )
  const cursors = Object.fromEntries(
    (pages.at(-1)?.groups ?? []).flatMap(({ sourceType, nextCursor }) =>
      nextCursor ? [[sourceType, nextCursor]] : [],
    ),
  ) as Partial<Record<ContentSource, string>>
  const openSources = Object.keys(cursors) as ContentSource[]

  const loadMore = async (): Promise<void> => {
    if (!openSources.length || isLoadingMore) return
    setIsLoadingMore(true)
    try {
      const next = await dataApiService.get('/search/messages', {
        query: { ...search, sources: openSources, cursors },
      })
      setLater({ first, pages: [...pages.slice(1), next] })
    } finally {
      setIsLoadingMore(false)
    }
  }
  return {
    items,
    hasMore: openSources.length > 0,
    loadMore,
    isLoadingMore,
    isSearching: isRefreshing || q !== query.trim(),
    error: q === '' ? undefined : error,
    retry: refetch,
  }
}

/** The text once it has stood for a moment; what is cleared is gone at once. */
function useSettled(text: string): string {
  const [settled, setSettled] = useState(text)
  useEffect(() => {
    const timer = setTimeout(() => setSettled(text), TYPING_PAUSE_MS)
    return () => clearTimeout(timer)
  }, [text])
  return text === '' ? '' : settled
}
