import type { Note, UpdateNote } from '@shared/data/note'
import { useMemo } from 'react'

import { useMutation, useQuery } from '@renderer/hooks/dataApi'
import { useLatest } from '@renderer/hooks/useLatest'
import { logFailure } from '@renderer/hooks/logFailure'
import { loggerService } from '@renderer/services/LoggerService'

import { normalizePathValue, type NotesTreeNode } from './noteNodes'

const logger = loggerService.withContext('useNote')

const NONE: readonly Note[] = Object.freeze([])
const REFRESH = { refresh: ['/notes'] }

/** What is remembered of the notes in a folder beside their files. */
export function useNote(folder: string | undefined) {
  const rootPath = normalizePathValue((folder ?? '').trim())
  const { data: notes = NONE } = useQuery('/notes', {
    query: { rootPath },
    enabled: rootPath !== '',
  })
  const noteByPath = useMemo(() => new Map(notes.map((note) => [note.path, note])), [notes])
  const update = useMutation('PATCH', '/notes', REFRESH)
  const remove = useMutation('DELETE', '/notes', REFRESH)
  const rewrite = useMutation('PATCH', '/notes/path', REFRESH)
  const latest = useLatest({ update, remove, rewrite })
  const writers = useMemo(
    () => ({
      async patchNode(
        { externalPath }: Pick<NotesTreeNode, 'externalPath'>,
        patch: Omit<UpdateNote, 'rootPath' | 'path'>,
      ) {
        if (!rootPath) return
        const path = normalizePathValue(externalPath)
        const work = latest.current.update.trigger({ body: { rootPath, path, ...patch } })
        await logFailure(logger, 'Failed to update note', { path }, work)
      },
      async removePath(target: string, recursive: boolean) {
        const path = normalizePathValue(target)
        const work = latest.current.remove.trigger({ query: { rootPath, path, recursive } })
        await logFailure(logger, 'Failed to delete note metadata path', { path }, work)
      },
      async rewritePath(from: string, to: string, recursive: boolean) {
        if (!rootPath) return
        const [fromPath, toPath] = [normalizePathValue(from), normalizePathValue(to)]
        const work = latest.current.rewrite.trigger({ body: { rootPath, fromPath, toPath, recursive } })
        await logFailure(logger, 'Failed to rewrite note metadata path', { fromPath, toPath }, work)
      },
    }),
    [rootPath, latest],
  )
  return { notes, noteByPath, ...writers }
}
