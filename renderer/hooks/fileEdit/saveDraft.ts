import { fileErrorCodes, type FileHandle, type FileVersion } from '@shared/data/file'
import { IpcError } from '@shared/ipc/IpcError'

import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

import { encodeFileText, type FileTextSnapshot, findEdit, readFile } from './fileText'

const logger = loggerService.withContext('useFileEditSession')

/** A file that is being edited. */
export interface FileEditModel {
  handle: FileHandle
  /** What the editor shows now, with "\n" between the lines. */
  draft: string
  /** What the draft was loaded from, or last stored as. */
  snapshot: FileTextSnapshot
  /** Somebody else has written another text; nothing is stored until the user has chosen. */
  conflict: boolean
  lastWriteError: unknown
  acceptsMixedLineEnds?: boolean
  /** What is on its way to the disk. */
  underway?: string
}

/** So often one save goes on with a newer version whose text is the old one. */
const MAX_STALE_REBASES = 3

const LONG_TEXT = 20_000

const hasCode = (error: unknown, code: string) => error instanceof IpcError && error.code === code

/**
 * Stores the draft, and whatever is typed meanwhile. A text that somebody else has written is never overwritten: then
 * the model has a conflict. `onChange` hears of every step.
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
          // Somebody may have written since; that text must not become the ground for the next save.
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

/** Of a long text only what has changed: all of it would hold up whoever is typing. */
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
