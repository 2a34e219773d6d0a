import { toast } from '@renderer/components/kit'
import { type FileEditSession, getFileEditSessions } from '@renderer/hooks/fileEdit'
import i18n from '@renderer/i18n'
import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('NotesPage')

/**
 * Stores what is not stored yet in one message, so that it works at the end of a window as well. A text that has no
 * place in its file, since somebody else has written another one, becomes a note beside it.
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
    logger.error('The last text of a note could not be stored', error as Error)
    return session.release()
  }
  if (place === handle.path.replaceAll('\\', '/')) return onStored()
  session.release()
  await session.reload()
  const name = place.slice(place.lastIndexOf('/') + 1).replace(/\.md$/i, '')
  toast.info(i18n.t('notes.kept_beside', { name }))
}

async function storeAll(): Promise<void> {
  await Promise.all(
    getFileEditSessions().map((session) => {
      const { handle } = session.getState()
      const isNote = handle.kind === 'path' && /\.(?:md|markdown)$/i.test(handle.path)
      return isNote ? storeLast(session) : session.save()
    }),
  )
}

let isFollowing = false

/**
 * Follows the end of the window and of the program, from the first note on and also while other pages are shown. The
 * window may stay after all, as when it only hides.
 */
export function storeAtTheEnd(): void {
  if (isFollowing) return
  isFollowing = true
  const tell = (work: Promise<unknown>) =>
    void work.catch((error: unknown) => logger.error('The main process does not answer', error as Error))
  window.addEventListener('beforeunload', () => void storeAll())
  ipcApi.on('notes.store_now', () => tell(storeAll().then(() => ipcApi.request('notes.stored'))))
  tell(ipcApi.request('notes.follow'))
}
