import { fileErrorCodes, type FileHandle, type FileVersion } from '@shared/data/file'
import { IpcError } from '@shared/ipc/IpcError'

import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

import { encodeFileText, type FileTextSnapshot, findEdit, readFile } from './fileText'

const logger = loggerService.withContext('useFileEditSession')

/** A file that is being edited. */
export interface FileEditModel {
  handle: FileHandle
  /** Current text of the editor, with line feeds only. */
  draft: string
  /** The text of the file when it was last loaded or saved. */
  snapshot: FileTextSnapshot
  /** The file was changed elsewhere; nothing is saved until the user has decided. */
  conflict: boolean
  lastWriteError: unknown
  acceptsMixedLineEnds?: boolean
  /** The text of a save that is still running. */
  underway?: string
}

/** Number of times that a save is repeated because the file has a newer version with the same text. */
const MAX_STALE_REBASES = 3

const LONG_TEXT = 20_000

const hasCode = (error: unknown, code: string) => error instanceof IpcError && error.code === code

/**
 * Saves the draft, and what is typed meanwhile. A file that was changed elsewhere is never overwritten: the model then
 * has a conflict. `onChange` is called after every step.
 */
export async function saveDraft(model: FileEditModel, onChange: () => void): Promise<void> {
  const set = (changes: Partial<FileEditModel>) => {
    Object.assign(model, changes)
    onChange()
  }
  const mark = (draft: string, read: FileTextSnapshot, extra?: Partial<FileEditModel>): boolean => {
    const isOwn = read.content === draft
    set(isOwn ? { snapshot: read, ...extra } : { conflict: true, ...extra })
    return isOwn
  }

  let rebases = 0
  while (!model.conflict && model.draft !== model.snapshot.content) {
    const { handle, draft, snapshot: baseline } = model
    model.underway = draft
    try {
      const version = await write(handle, draft, baseline)
      set({ snapshot: { ...baseline, content: draft, version }, lastWriteError: null })
      continue
    } catch (error) {
      if (model.handle !== handle) continue // Another window has just moved the file.
      if (hasCode(error, fileErrorCodes.COMMITTED_METADATA_PENDING)) {
        const { data: details } = error as IpcError
        logger.warn('Autosave bytes committed; metadata recovery is pending', { handle, data: details })
        try {
          // The file may have been changed since, and the next save must not be based on that text.
          mark(draft, await readFile(handle, model.acceptsMixedLineEnds), { lastWriteError: error })
        } catch (readError) {
          set({ lastWriteError: readError })
        }
        return
      }
      if (!hasCode(error, fileErrorCodes.STALE_VERSION)) {
        logger.error('Autosave failed', error)
        set({ lastWriteError: error })
        return
      }
    }

    try {
      const disk = await readFile(handle, model.acceptsMixedLineEnds)
      if (disk.content === baseline.content && disk.content !== draft && rebases < MAX_STALE_REBASES) {
        rebases += 1
        set({ snapshot: disk })
      } else {
        mark(draft, disk)
      }
    } catch (error) {
      logger.error('Stale-write verification failed', error)
      set({ conflict: true })
    }
  }
}

/** Writes the draft to the disk. Of a long text only the change is sent: all of it would block the typing. */
async function write(handle: FileHandle, draft: string, baseline: FileTextSnapshot): Promise<FileVersion> {
  const { content, lineEnding, hasBom, version: expectedVersion } = baseline
  if (draft.length > LONG_TEXT) {
    const edit = findEdit(content, draft, baseline)
    const isSmall = edit.removed.length + edit.added.length < LONG_TEXT
    const version =
      isSmall && (await ipcApi.request('file.edit_if_unchanged', { handle, edit, expectedVersion }))
    if (version) return version
  }
  const data = encodeFileText(draft, lineEnding, hasBom)
  return ipcApi.request('file.write_if_unchanged', { handle, data, expectedVersion })
}
