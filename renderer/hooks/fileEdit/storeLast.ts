import i18n from '@renderer/i18n'
import { ipcApi } from '@renderer/services/ipcApi'
import { showNotice } from '@renderer/services/notices'
import { tellFailure } from '@renderer/services/tellFailure'

import { type FileEditSession, getFileEditSessions } from './FileEditSession'

/**
 * Saves the unsaved text of a session in one message, so that it works while a window closes, too. If the file was
 * changed elsewhere, the text becomes a separate note.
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
    if (storing.has(session)) continue // A closing window may fire the event twice.
    storing.add(session)
    void storeLast(session).finally(() => storing.delete(session))
  }
}

let isFollowing = false

/**
 * Saves all edited files when the window closes, whichever page it shows. The window may stay after all, as when it
 * only hides.
 */
export function storeAtTheEnd(): void {
  if (isFollowing) return
  isFollowing = true
  window.addEventListener('beforeunload', storeAll)
}
