import type { SkillSearchResult } from '@shared/ipc/skills'
import { useEffect, useState } from 'react'

import { ipcApi } from '@renderer/services/ipcApi'

const PAUSE_MS = 300
const NO_RESULTS: readonly SkillSearchResult[] = Object.freeze([])

interface Answer {
  /** The request to which the results belong. */
  request?: string
  results: readonly SkillSearchResult[]
  error?: unknown
}

/** Searches the marketplaces once the typing pauses (debounced). Responses to outdated requests are dropped. */
export function useSkillSearch(query: string) {
  const wanted = query.trim()
  const [attempt, setAttempt] = useState(0)
  const [answer, setAnswer] = useState<Answer>({ results: NO_RESULTS })
  const request = `${attempt}:${wanted}`
  useEffect(() => {
    if (!wanted) return
    let isOutdated = false
    const settle = (next: Answer) => isOutdated || setAnswer(next)
    const ask = () =>
      ipcApi.request('skill.search', { query: wanted }).then(
        (results) => settle({ request, results }),
        (error: unknown) => settle({ request, results: NO_RESULTS, error }),
      )
    const timer = setTimeout(ask, PAUSE_MS)
    return () => {
      isOutdated = true
      clearTimeout(timer)
    }
  }, [wanted, request])
  const isAnswered = answer.request === request
  return {
    results: isAnswered ? answer.results : NO_RESULTS,
    isSearching: wanted !== '' && !isAnswered,
    error: isAnswered ? answer.error : undefined,
    retry: () => setAttempt((last) => last + 1),
  }
}
