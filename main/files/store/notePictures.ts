import { FILE_TYPE, type FileEntry, getFileTypeByExt } from '@shared/data/file'

import { application } from '../../core/application'
import { loggerService } from '../../core/logger'
import { executeRipgrep } from '../listing/ripgrep'

const logger = loggerService.withContext('FileManager')

const ID = '[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}'

/**
 * The ids that stand in notes: nothing but its text says which pictures a note shows, and a database that was restored
 * without the files doesn't know the newer ones. Fails where notes can't be read, for then nobody knows.
 */
export async function findIdsInNotes(): Promise<Set<string>> {
  const chosen = application.get('PreferenceService').get('feature.notes.path')
  const folders = [application.getPath('feature.notes.data'), chosen].filter(Boolean)
  const how = ['--no-ignore', '--no-filename', '--no-line-number', '--only-matching', '--ignore-case']
  const where = ['--iglob=*.md', '--iglob=*.markdown', `--regexp=${ID}`, '--', ...folders]
  const { exitCode, output, errors } = await executeRipgrep([...how, ...where])
  if (exitCode >= 2) throw new Error(`The notes could not be searched for pictures: ${errors}`)
  return new Set(output.toLowerCase().split(/\r?\n/))
}

/** Of deleted files the pictures that notes show. Their bytes stay until a sweep finds that no note does any more. */
export async function findPicturesOfNotes(deleted: readonly FileEntry[]): Promise<FileEntry[]> {
  const pictures = deleted.filter(
    ({ origin, ext }) => origin === 'internal' && getFileTypeByExt(ext ?? '') === FILE_TYPE.IMAGE,
  )
  if (pictures.length === 0) return []
  try {
    const shown = await findIdsInNotes()
    return pictures.filter(({ id }) => shown.has(id))
  } catch (error) {
    logger.warn('Deleted pictures stay on the disk until the notes can be read', error as Error)
    return pictures
  }
}
