import { FILE_TYPE, type FileEntry, type FileType, getFileTypeByExt } from '@shared/data/file'
import { useEffect, useMemo, useRef, useState } from 'react'

import { useInfiniteFlatItems, useInfiniteQuery, useQuery } from '@renderer/hooks/dataApi'
import { loggerService } from '@renderer/services/LoggerService'

import { type FileFacts, toFileItem } from './fileItems'
import { requestBatchedFileRecords } from './fileRequests'

const logger = loggerService.withContext('FilesPage')

/** What the page lists: files of one type, all of them, or the trash. */
export type FileFilter = { kind: 'type'; value: FileType } | { kind: 'library'; value: 'all' | 'trash' }

export type SortKey = 'name' | 'size' | 'type' | 'updatedAt'
export interface Sort {
  sortKey: SortKey
  sortDir: 'asc' | 'desc'
}

const PAGE_SIZE = 100

/** The files of a view, as far as somebody has scrolled, and the way to more. */
export function useFiles({ kind, value }: FileFilter, { sortKey, sortDir }: Sort) {
  const list = useInfiniteQuery('/files/entries', {
    query: {
      sortBy: sortKey === 'type' ? 'ext' : sortKey,
      sortOrder: sortDir,
      ...(kind === 'type' && { type: value }),
      ...(value === 'trash' && { inTrash: true }),
    },
    limit: PAGE_SIZE,
  })
  const { pages, isLoading, error, hasNext, loadNext, refresh } = list
  const entries = useInfiniteFlatItems(pages)
  const facts = useFileFacts(entries)
  const files = useMemo(() => entries.map((entry) => toFileItem(entry, facts)), [entries, facts])
  return { files, total: pages[0]?.total ?? 0, isLoading, error, hasNext, loadNext, refresh }
}

const NO_FACTS: FileFacts = { metadata: {}, physicalPaths: {}, danglingStates: {} }

/** Only new entries are asked about, and all again when the tab is shown again: a linked file may have gone meanwhile. */
function useFileFacts(entries: readonly FileEntry[]): FileFacts {
  const [facts, setFacts] = useState(NO_FACTS)
  const asked = useRef(new Map<string, FileEntry>())
  useEffect(() => {
    const known = asked.current
    return () => known.clear()
  }, [])
  useEffect(() => {
    const fresh = entries.filter((entry) => asked.current.get(entry.id) !== entry)
    for (const entry of fresh) asked.current.set(entry.id, entry)
    if (fresh.length === 0) return
    loadFacts(fresh).then(
      (loaded) =>
        setFacts((now) => ({
          metadata: { ...now.metadata, ...loaded.metadata },
          physicalPaths: { ...now.physicalPaths, ...loaded.physicalPaths },
          danglingStates: { ...now.danglingStates, ...loaded.danglingStates },
        })),
      (error: unknown) => logger.error('Failed to load file IPC metadata', error as Error),
    )
  }, [entries])
  return facts
}

async function loadFacts(entries: readonly FileEntry[]): Promise<FileFacts> {
  const ids = entries.map(({ id }) => id)
  const pictures = entries.filter(({ ext }) => getFileTypeByExt(ext ?? '') === FILE_TYPE.IMAGE)
  const [metadata, physicalPaths, danglingStates] = await Promise.all([
    requestBatchedFileRecords('file.batch_get_metadata', ids),
    requestBatchedFileRecords(
      'file.batch_get_physical_paths',
      pictures.map(({ id }) => id),
    ),
    requestBatchedFileRecords('file.batch_get_dangling_states', ids),
  ])
  return { metadata, physicalPaths, danglingStates }
}

export type FileCounts = Partial<Record<FileType | 'all' | 'trash', number>>

export function useFileCounts(): FileCounts {
  const { data } = useQuery('/files/entries/stats')
  return useMemo(() => {
    if (!data) return {}
    const counts: FileCounts = { all: data.activeTotal, trash: data.trashTotal }
    for (const { ext, count } of data.extCounts) {
      const type = getFileTypeByExt(ext ?? '')
      counts[type] = (counts[type] ?? 0) + count
    }
    return counts
  }, [data])
}
