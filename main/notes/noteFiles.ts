import fs from 'node:fs/promises'
import path from 'node:path'

import { type AbsoluteFilePath, type FileVersion, sanitizeFilename } from '@shared/data/file'

import { readFileVersion } from '../core/atomicFiles/fileVersion'
import { loggerService } from '../core/logger'
import { overwritePath } from '../files/pathFiles'
import { writeNewNote } from '../files/personalFiles'
import { assertOutsideManagedStorageMutation } from '../files/store/blobs'

const logger = loggerService.withContext('Notes')

export interface LastDraft {
  path: AbsoluteFilePath
  data: Uint8Array
  expectedVersion?: FileVersion
  underway?: Uint8Array
}

/** Never over a text that somebody else has written, and never nowhere. */
export async function storeLast({
  path: file,
  data,
  expectedVersion,
  underway,
}: LastDraft): Promise<AbsoluteFilePath> {
  if (expectedVersion) {
    try {
      await overwritePath(file, data, expectedVersion)
      return file
    } catch (error) {
      logger.info('The note has changed; looking what it holds', { file, error })
    }
    const disk = await fs.readFile(file).catch(() => undefined)
    if (disk?.equals(data)) return file
    if (disk && underway && disk.equals(underway)) {
      await overwritePath(file, data, await readFileVersion(file))
      return file
    }
  }
  const name = path.basename(file).replace(/\.(?:md|markdown)$/i, '')
  const beside = await createNote(path.dirname(file), name, data)
  logger.warn('The text was kept beside its note', { file, beside })
  return beside
}

export async function createNote(
  folder: string,
  name: string,
  text: string | Uint8Array,
): Promise<AbsoluteFilePath> {
  await assertOutsideManagedStorageMutation(folder)
  await fs.mkdir(folder, { recursive: true })
  const note = await writeNewNote(folder, sanitizeFilename(name), text)
  return note.replaceAll('\\', '/') as AbsoluteFilePath
}
