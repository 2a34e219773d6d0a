import type { FileHandle } from '@shared/data/file'
import { useEffect, useSyncExternalStore } from 'react'

import { getFileEditSession } from './FileEditSession'

/**
 * A text file that stores itself while it is edited, and never over what somebody else has written:
 *
 *     const { draft, conflict, setDraft, reload, overwrite } = useFileEditSession(handle)
 */
export function useFileEditSession(handle: FileHandle) {
  const session = getFileEditSession(handle)
  useEffect(() => session.open(), [session])
  const state = useSyncExternalStore(session.subscribe, session.getState)
  const { setDraft, save, reload, overwrite } = session
  return { ...state, setDraft, save, reload, overwrite }
}
