import type { FileHandle } from '@shared/data/file'
import { useEffect, useLayoutEffect, useState, useSyncExternalStore } from 'react'

import { storeLast } from './storeLast'
import { type FileEditSession, type FileEditState, getFileEditSession } from './FileEditSession'

/**
 * A text file that stores itself while it is edited, and never over what somebody else has written:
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

/** The same for who holds the session itself: it stays the same one when its file is moved. */
export function useOpenFileEdit(session: FileEditSession): void {
  // Before an editor inside goes away, it is asked for its text.
  useLayoutEffect(() => session.open(storeLast), [session])
}

/** What a view needs of a session that is open. Much of it changes each time that the text is stored. */
export const useFileEditState = <Part>(session: FileEditSession, select: (state: FileEditState) => Part) =>
  useSyncExternalStore(session.subscribe, () => select(session.getState()))

interface LoadedText {
  text: string
  loads: number
}

/** What came from the disk. What the editor itself has said is never written back to it: it may be further by then. */
export function useLoadedText(session: FileEditSession): LoadedText {
  const loads = useFileEditState(session, (state) => state.loads)
  const read = () => ({ text: session.getState().draft ?? '', loads })
  const [loaded, setLoaded] = useState(read)
  if (loaded.loads === loads) return loaded
  const next = read()
  setLoaded(next)
  return next
}

/** Why a text is not in its file: another program has changed that meanwhile, or it can't be written. */
export const useStorageTrouble = (session: FileEditSession): 'conflict' | 'refused' | undefined =>
  useFileEditState(session, ({ conflict, lastWriteError, isDirty }) => {
    if (conflict) return 'conflict'
    return lastWriteError && isDirty ? 'refused' : undefined
  })

/** Longer than it takes to store what is typed. */
const REST_MS = 1000

/** Whether something isn't stored yet. Who goes on writing sees no change each time that it is. */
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
