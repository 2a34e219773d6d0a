import type { SerializedError } from '@shared/ai/serializedError'
import type { KnowledgeScoreKind, KnowledgeSearchResult } from '@shared/data/knowledge'
import { useRef, useState } from 'react'

import { usePersistCache } from '@renderer/hooks/useCache'
import { formatErrorMessage } from '@renderer/services/errors'
import { ipcApi } from '@renderer/services/ipcApi'

export interface RecallResult {
  results: readonly KnowledgeSearchResult[]
  scoreKind: KnowledgeScoreKind
  /** Only words were searched. */
  modelFailure?: SerializedError
  /** In milliseconds. */
  duration: number
}

interface RecallQuery {
  id: string
  query: string
}

const HISTORY_LENGTH = 20

/** Searches a base, and remembers for what. */
export function useRecallTest(baseId: string) {
  const [query, setQuery] = useState('')
  const [result, setResult] = useState<RecallResult>()
  const [error, setError] = useState<string>()
  const [isSearching, setIsSearching] = useState(false)
  const [histories, setHistories] = usePersistCache('ui.knowledge.recall_history')
  const newest = useRef(0)
  const history = histories[baseId] ?? []
  const setHistory = (change: (entries: readonly RecallQuery[]) => RecallQuery[]) =>
    setHistories((all) => ({ ...all, [baseId]: change(all[baseId] ?? []) }))

  const search = async (text: string) => {
    const wanted = text.trim()
    setQuery(text)
    if (!wanted) return
    const request = ++newest.current
    setHistory((entries) =>
      [
        { id: crypto.randomUUID(), query: wanted },
        ...entries.filter((entry) => entry.query !== wanted),
      ].slice(0, HISTORY_LENGTH),
    )
    setIsSearching(true)
    setError(undefined)
    const startedAt = performance.now()
    try {
      const found = await ipcApi.request('knowledge.search', { baseId, query: wanted })
      if (request !== newest.current) return
      setResult({ ...found, duration: Math.round(performance.now() - startedAt) })
    } catch (failure) {
      if (request === newest.current) setError(formatErrorMessage(failure))
    } finally {
      if (request === newest.current) setIsSearching(false)
    }
  }
  return {
    query,
    setQuery,
    search,
    result,
    error,
    isSearching,
    history,
    removeHistory: (id: string) => setHistory((entries) => entries.filter((entry) => entry.id !== id)),
    clearHistory: () => setHistory(() => []),
  }
}
