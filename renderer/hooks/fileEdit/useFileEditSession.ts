import type { FileHandle } from '@shared/data/file'
import { useLayoutEffect, useSyncExternalStore } from 'react'

import { type FileEditSession, getFileEditSession } from './FileEditSession'

/**
 * A text file that stores itself while it is edited, and never over what somebody else has written:
 *
 *     const { draft, conflict, setDraft, reload, overwrite } = useFileEditSession(handle)
 */
export const useFileEditSession = (handle: FileHandle) => useOpenFileEdit(getFileEditSession(handle))

/** The same for who holds the session itself: it stays the same one when its file is moved. */
export function useOpenFileEdit(session: FileEditSession) {
  // Before an editor inside goes away, it is asked for its text.
  useLayoutEffect(() => session.open(), [session])
  const state = useFileEditState(session)
  const { setDraft, take, save, reload, refresh, overwrite } = session
  return { ...state, setDraft, take, save, reload, refresh, overwrite }
}

/** For what stands inside of a view that has the session open. */
export const useFileEditState = (session: FileEditSession) =>
  useSyncExternalStore(session.subscribe, session.getState)
