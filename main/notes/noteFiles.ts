import fs from 'node:fs/promises'
import path from 'node:path'

import { type AbsoluteFilePath, type FileVersion, sanitizeFilename } from '@shared/data/file'
import { toNoteName } from '@shared/data/note'

import { application } from '../core/application'
import { readFileVersion } from '../core/atomicFiles/fileVersion'
import { loggerService } from '../core/logger'
import { overwritePath } from '../files/pathFiles'
import { exists } from '../files/fileOperations'
import { followMoves, writeNewNote } from '../files/personalFiles'
import { readTextFileWithAutoEncoding } from '../files/textDecoding'
import { assertOutsideManagedStorageMutation } from '../files/store/blobs'

const logger = loggerService.withContext('Notes')

export interface LastDraft {
  path: AbsoluteFilePath
  data: Uint8Array
  expectedVersion?: FileVersion
  underway?: Uint8Array
}

/** Never over a text that somebody else has written, and never nowhere. */
export async function storeLast(draft: LastDraft): Promise<AbsoluteFilePath> {
  if (await storeInPlace(draft)) return draft.path
  // A window that closes while its note gets another name or folder doesn't hear of it any more.
  const file = (await exists(draft.path)) ? draft.path : toPagePath(followMoves(draft.path))
  if (file !== draft.path && (await storeInPlace({ ...draft, path: file }))) return file
  const keepIn = (folder: string) => createNote(folder, withoutEnding(file), draft.data)
  const notes = application.getPath('feature.notes.data')
  // Among other files, such as those of a program, a note would be in the way.
  const kept = !NOTE.test(file)
    ? await keepIn(notes)
    : await keepIn(path.dirname(file)).catch((error: unknown) => {
        logger.error('The folder of the note takes no files', { file, error })
        return keepIn(notes) // Its disk may be gone, or read-only by now.
      })
  logger.warn('The text was kept in another note', { file, kept })
  return kept
}

async function storeInPlace({ path: file, data, expectedVersion, underway }: LastDraft): Promise<boolean> {
  if (!expectedVersion) return false
  try {
    await overwritePath(file, data, expectedVersion)
    return true
  } catch (error) {
    logger.info('The note has changed; looking what it holds', { file, error })
  }
  const disk = await fs.readFile(file).catch(() => undefined)
  if (disk?.equals(data)) return true
  const isStillEmpty = expectedVersion.size === 0 && disk?.length === 0
  if (!isStillEmpty && !(disk && underway && disk.equals(underway))) return false
  await overwritePath(file, data, await readFileVersion(file))
  return true
}

export async function createNote(
  folder: string,
  name: string,
  text: string | Uint8Array,
): Promise<AbsoluteFilePath> {
  await assertOutsideManagedStorageMutation(folder)
  await fs.mkdir(folder, { recursive: true })
  const note = await writeNewNote(folder, sanitizeFilename(toNoteName(name)), text)
  return toPagePath(note)
}

export interface ImportedFile {
  path: string
  /** The folders that it gets below the chosen one, with "/" between them. */
  place: string
}

const IMPORTED_AT_ONCE = 10

/** Answers how many could not be copied. */
export async function importNotes(folder: string, files: readonly ImportedFile[]): Promise<number> {
  let failed = 0
  const importOne = async ({ path: file, place }: ImportedFile) => {
    const folders = place
      .split('/')
      .filter(Boolean)
      .map((name) => sanitizeFilename(name))
    try {
      const text = await readTextFileWithAutoEncoding(file)
      await createNote(path.join(folder, ...folders), withoutEnding(file), text)
    } catch (error) {
      failed += 1
      logger.error(`Could not take over ${file}`, error)
    }
  }
  for (let done = 0; done < files.length; done += IMPORTED_AT_ONCE) {
    await Promise.all(files.slice(done, done + IMPORTED_AT_ONCE).map(importOne))
  }
  return failed
}

const toPagePath = (file: string) => file.replaceAll('\\', '/') as AbsoluteFilePath
const NOTE = /\.(?:md|markdown)$/i
const withoutEnding = (file: string) => path.basename(file).replace(NOTE, '')
