import fs from 'node:fs/promises'
import path from 'node:path'

import { validateFileName } from '@shared/data/file'
import type { MarkdownUploadResult } from '@shared/ipc/fileBridge'

import { application } from '../core/application'
import { untilFree } from '../core/atomicFiles/heldFiles'
import { isNodeError, isPathInside } from '../core/fs'
import { Emitter } from '../core/lifecycle'
import { loggerService } from '../core/logger'
import { isWin } from '../core/platform'
import { checkName, getName } from './fileNames'
import { ensureDir, exists, isSameFile, move, takeName } from './fileOperations'
import { writers } from './pathFiles'
import { assertOutsideManagedStorageMutation } from './store/blobs'
import { readTextFileWithAutoEncoding } from './textDecoding'

const logger = loggerService.withContext('FileStorage')

/**
 * What pages do with a person's own files and folders, such as their notes. None of it overwrites another file, and
 * none of it reaches the folder of the file store.
 */

type Kind = 'file' | 'directory'

const moved = new Emitter<{ from: string; to: string }>()
/** Also of a folder with all that lies in it; windows hear the same as "file.moved". */
export const onDidMovePersonalFile = moved.event

const moves: { from: string; to: string }[] = []
/** Where a file is now, for whoever last heard of it at `file`. */
export const followMoves = (file: string): string =>
  moves.reduce(
    (place, { from, to }) => (isPathInside(place, from) ? path.join(to, path.relative(from, place)) : place),
    file,
  )

export async function moveTo(source: string, destination: string, kind: Kind): Promise<void> {
  await changePlace(source, destination, kind, 'Move')
}

/** A file here is a note: it gets ".md". */
export async function renameTo(source: string, newName: string, kind: Kind): Promise<void> {
  const name = kind === 'file' ? `${newName}.md` : newName
  const validation = validateFileName(name)
  if (!validation.valid) throw new Error(validation.error)
  await changePlace(source, path.join(path.dirname(source), name), kind, 'Rename')
}

async function changePlace(
  source: string,
  target: string,
  kind: Kind,
  verb: 'Move' | 'Rename',
): Promise<void> {
  try {
    await assertOutsideManagedStorageMutation(source, target)
    await takeName(async () => {
      if (!(await exists(source))) throw new Error(`Source ${kind} does not exist: ${source}`)
      // Where letter case doesn't count, "Notes" and "notes" are one file.
      if ((await exists(target)) && !(await isSameFile(source, target))) {
        throw new Error(`Target ${kind} already exists: ${target}`)
      }
      await ensureDir(path.dirname(target))
      if (kind === 'file') await writers.runExclusive(await fs.realpath(source), () => move(source, target))
      else await untilFree(() => fs.rename(source, target))
    })
    moves.push({ from: source, to: target })
    moved.fire({ from: source, to: target })
    application.get('IpcApiService').broadcast('file.moved', { from: source, to: target })
  } catch (error) {
    logger.error(`${verb} ${kind} failed:`, error as Error)
    throw error
  }
}

export async function makeFolder(folder: string): Promise<string> {
  try {
    await assertOutsideManagedStorageMutation(folder)
    await ensureDir(folder)
    return folder
  } catch (error) {
    logger.error('Failed to create directory:', error as Error)
    throw new Error(`Failed to create directory: ${folder}. Error: ${(error as Error).message}`, {
      cause: error,
    })
  }
}

/** A free name in the folder, without ".md". */
export async function findFreeName(
  folder: string,
  wanted: string,
  isNote: boolean,
): Promise<{ safeName: string; exists: boolean }> {
  const safeName = await getName(folder, checkName(wanted), isNote)
  return { safeName, exists: await exists(path.join(folder, isNote ? `${safeName}.md` : safeName)) }
}

// ---- the folder of the notes --------------------------------------------------------------------------------------

const SYSTEM_ROOTS = ['/', '/usr', '/etc', '/System']

/** Whether a person may keep their notes there. */
export async function isNotesFolder(folder: unknown): Promise<boolean> {
  if (typeof folder !== 'string' || !folder) return false
  const target = path.resolve(folder)
  const refuse = (reason: string) => {
    logger.warn(`${reason}: ${target}`)
    return false
  }
  try {
    if (!(await fs.stat(target)).isDirectory()) return false
    const isOwn = (['feature.files.data', 'sys.appdata'] as const).some((key) =>
      isPathInside(target, application.getPath(key)),
    )
    if (isOwn || target === application.getPath('feature.notes.data')) {
      return refuse('Invalid directory selection (app data directory)')
    }
    if (isWin ? /^[A-Za-z]:[\\/]?$/.test(target) : SYSTEM_ROOTS.includes(target)) {
      return refuse('Invalid directory selection (system root directory)')
    }
  } catch (error) {
    if (!isNodeError(error, 'ENOENT')) logger.error('Failed to validate notes directory:', error as Error)
    return false
  }
  return fs.access(target, fs.constants.W_OK).then(
    () => true,
    () => refuse('Directory not writable'),
  )
}

// ---- notes from elsewhere -----------------------------------------------------------------------------------------

const AT_ONCE = 10
/** So many of the folders above a file come along. */
const FOLDERS_KEPT = 3

/** Copies Markdown files into the folder, whatever their encoding. Those of one name get two. */
export async function importMarkdown(
  files: readonly string[],
  folder: string,
): Promise<MarkdownUploadResult> {
  logger.info('Starting batch upload', { fileCount: files.length, folder })
  const root = path.resolve(folder)
  await assertOutsideManagedStorageMutation(root)
  const wanted = files.filter((file) => /^\.(?:md|markdown)$/i.test(path.extname(file)))
  const result = { fileCount: 0, folderCount: 0, skippedFiles: files.length - wanted.length, failedFiles: 0 }
  const folders = new Set<string>()
  const copyOne = async (file: string) => {
    try {
      await copyMarkdown(file, root, folders)
      result.fileCount += 1
    } catch (error) {
      result.failedFiles += 1
      logger.error('Failed to upload file:', error as Error)
    }
  }
  for (let done = 0; done < wanted.length; done += AT_ONCE) {
    await Promise.all(wanted.slice(done, done + AT_ONCE).map(copyOne))
  }
  result.folderCount = folders.size
  logger.info('Batch upload completed', result)
  return result
}

async function copyMarkdown(source: string, root: string, folders: Set<string>): Promise<void> {
  const { dir, root: drive } = path.parse(source)
  const segments = dir.slice(drive.length).split(path.sep).filter(Boolean).slice(-FOLDERS_KEPT)
  const folder = path.join(root, ...segments)
  const text = await readTextFileWithAutoEncoding(source)
  for (let below = folder; below !== root; below = path.dirname(below)) folders.add(below)
  await fs.mkdir(folder, { recursive: true })
  await writeNewNote(folder, path.basename(source).replace(/\.(?:md|markdown)$/i, ''), text)
}

/** Answers where it is: under the first free name. */
export async function writeNewNote(
  folder: string,
  wanted: string,
  text: string | Uint8Array,
): Promise<string> {
  for (;;) {
    const { safeName } = await findFreeName(folder, wanted, true)
    const file = path.join(folder, `${safeName}.md`)
    try {
      await takeName(() => fs.writeFile(file, text, { flag: 'wx' }))
      return file
    } catch (error) {
      // Another one has taken the name since; the next free one is looked for.
      if (isNodeError(error, 'EEXIST')) continue
      await fs.rm(file, { force: true }).catch(() => {}) // On a full disk it holds the beginning of the text.
      throw error
    }
  }
}
