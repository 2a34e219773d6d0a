import i18n from '@renderer/i18n'
import { ipcApi } from '@renderer/services/ipcApi'
import { showNotice } from '@renderer/services/notices'
import { tellFailure } from '@renderer/services/tellFailure'

import { type FileEditSession, getFileEditSessions } from './FileEditSession'

/**
 * Stores what is not stored yet in one message, so that it works at the end of a window as well. A text that has no
 * place in its file, since somebody else has written another one, becomes a note.
 */
export async function storeLast(session: FileEditSession): Promise<void> {
  const unsaved = session.takeUnsaved()
  if (!unsaved) return
  const { handle, onStored, ...draft } = unsaved
  if (handle.kind !== 'path') return session.release()
  let place: string
  try {
    place = await ipcApi.request('notes.store_last', { path: handle.path, ...draft })
  } catch (error) {
    tellFailure(error, 'common.save_failed', 'The last text of a file could not be stored')
    return session.release()
  }
  if (place === handle.path.replaceAll('\\', '/')) return onStored()
  await session.giveWay()
  showNotice('info', describePlace(place))
}

export function describePlace(note: string): string {
  const name = note.slice(note.lastIndexOf('/') + 1).replace(/\.md$/i, '')
  return i18n.t('notes.kept_beside', { name })
}

const storing = new Set<FileEditSession>()

function storeAll(): void {
  for (const session of getFileEditSessions()) {
    if (storing.has(session)) continue // A window that closes may say so twice.
    storing.add(session)
    void storeLast(session).finally(() => storing.delete(session))
  }
}

let isFollowing = false

/**
 * Follows the end of the window, from the first edited file on and also while other pages are shown. It may stay after
 * all, as when it only hides.
 */
export function storeAtTheEnd(): void {
  if (isFollowing) return
  isFollowing = true
  window.addEventListener('beforeunload', storeAll)
}
