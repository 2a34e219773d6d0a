import type { NoteSearchHit } from '@shared/ipc/notes'
import { useEffect, useMemo, useState } from 'react'

import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

import { flattenTreeToFiles, type NotesTreeNode } from './noteNodes'
import { useNotesPage } from './useNotesPage'

const logger = loggerService.withContext('NotesSearchService')

const AFTER_TYPING_MS = 120

export type NotesSearchResult = NotesTreeNode & Omit<NoteSearchHit, 'path'>

interface Found {
  hits: NoteSearchHit[]
  /** The text that says why there are none. */
  fault?: string
}

/** The notes that have the keyword in their name or text, best first; undefined until the first answer. */
export function useNotesSearch(keyword: string, useRegex: boolean) {
  const { folder, nodes } = useNotesPage()
  const [found, setFound] = useState<Found>()
  const byPath = useMemo(() => new Map(flattenTreeToFiles(nodes).map((node) => [node.id, node])), [nodes])
  /** A note that was found has another name by now. */
  const isOutdated = found?.hits.some(({ path }) => !byPath.has(path)) ?? false
  useEffect(() => {
    if (!folder) return
    let isCurrent = true
    const search = async () => {
      try {
        const { hits, isTooSlow } = await ipcApi.request('notes.search', {
          folder,
          keyword,
          options: { useRegex },
        })
        if (isCurrent) setFound({ hits, ...(isTooSlow && { fault: 'notes.search_too_slow' }) })
      } catch (error) {
        logger.error('The search failed', error as Error)
        if (isCurrent) setFound({ hits: [], fault: 'notes.search_failed' })
      }
    }
    const timer = setTimeout(() => void search(), AFTER_TYPING_MS)
    return () => {
      isCurrent = false
      clearTimeout(timer)
    }
  }, [folder, keyword, useRegex, isOutdated])
  // A pattern that is still being matched must not go on for nobody.
  useEffect(() => {
    return () => {
      if (folder) ipcApi.request('notes.search', { folder, keyword: '' }).catch(() => {}) // The window may be gone.
    }
  }, [folder])

  const results = useMemo(
    () =>
      found?.hits.flatMap(({ path, ...hit }): NotesSearchResult[] => {
        const node = byPath.get(path)
        return node ? [{ ...node, ...hit }] : []
      }),
    [found, byPath],
  )
  return { results, fault: found?.fault }
}
