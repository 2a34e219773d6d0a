import type { FileHandle } from '@shared/data/file'
import { useEffect, useLayoutEffect, useState, useSyncExternalStore } from 'react'

import { storeLast } from './storeLast'
import { type FileEditSession, type FileEditState, getFileEditSession } from './FileEditSession'

/**
 * Edits a text file with autosave, which never overwrites changes that were made elsewhere:
 *
 *     const { draft, conflict, setDraft, reload, overwrite } = useFileEditSession(handle)
 */
export function useFileEditSession(handle: FileHandle) {
  const session = getFileEditSession(handle)
  useOpenFileEdit(session)
  const state = useFileEditState(session, (all) => all)
  const { setDraft, take, save, reload, refresh, overwrite } = session
  return { ...state, setDraft, take, save, reload, refresh, overwrite }
}

/** Keeps an edit session open, for callers that hold the session itself: it stays the same when its file is moved. */
export function useOpenFileEdit(session: FileEditSession): void {
  // A layout effect, because its cleanup runs before that of an editor inside, and reads the editor's text.
  useLayoutEffect(() => session.open(storeLast), [session])
}

/** Selects the part of a session's state that a view needs, because much of the state changes with each save. */
export const useFileEditState = <Part>(session: FileEditSession, select: (state: FileEditState) => Part) =>
  useSyncExternalStore(session.subscribe, () => select(session.getState()))

interface LoadedText {
  text: string
  loads: number
}

/** The text that was last loaded from the disk. An editor never gets its own text back: it may be newer by then. */
export function useLoadedText(session: FileEditSession): LoadedText {
  const loads = useFileEditState(session, (state) => state.loads)
  const read = () => ({ text: session.getState().draft ?? '', loads })
  const [loaded, setLoaded] = useState(read)
  if (loaded.loads === loads) return loaded
  const next = read()
  setLoaded(next)
  return next
}

/** Why a text can't be saved to its file: it was changed by another program, or can't be written. */
export const useStorageTrouble = (session: FileEditSession): 'conflict' | 'refused' | undefined =>
  useFileEditState(session, ({ conflict, lastWriteError, isDirty }) => {
    if (conflict) return 'conflict'
    return lastWriteError && isDirty ? 'refused' : undefined
  })

/** Time without unsaved text after which it is reported; longer than a save takes. */
const REST_MS = 1000

/** Whether a session has unsaved text. It stays true between saves while somebody goes on typing. */
export function useHasUnsavedText(session: FileEditSession): boolean {
  const [hasUnsavedText, setHasUnsavedText] = useState(false)
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined
    const follow = () => {
      clearTimeout(timer)
      if (session.getState().isDirty) setHasUnsavedText(true)
      else timer = setTimeout(() => setHasUnsavedText(false), REST_MS)
    }
    follow()
    const unsubscribe = session.subscribe(follow)
    return () => {
      clearTimeout(timer)
      unsubscribe()
    }
  }, [session])
  return hasUnsavedText
}
