import type { AbsoluteFilePath } from '@shared/data/file'

import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

import { addNote } from './noteFiles'
import { normalizePathValue } from './noteNodes'

const logger = loggerService.withContext('NotesService')

export interface UploadedFile {
  /** What was dropped, or the path of what was chosen. */
  file: File | string
  /** With the folders below which it was chosen or dropped. */
  relativePath: string
}

export interface NotesUploadResult {
  fileCount: number
  skippedFiles: number
  failedFiles: number
}

const MARKDOWN = /\.(?:md|markdown)$/i

/** Copies Markdown files into the folder, with the folders in which they were chosen. */
export async function uploadNotes(
  files: readonly UploadedFile[],
  folder: string,
): Promise<NotesUploadResult> {
  const notes = await Promise.all(
    files
      .filter(({ relativePath }) => MARKDOWN.test(relativePath))
      .map(async ({ file, relativePath }) => ({
        file,
        path: typeof file === 'string' ? file : await window.api.file.getPathForFile(file),
        place: relativePath.split('/').slice(0, -1).join('/'),
      })),
  )
  const onDisk = notes.flatMap(({ path, place }) => (path ? { path: path as AbsoluteFilePath, place } : []))
  let failedFiles = onDisk.length === 0 ? 0 : await ipcApi.request('notes.import', { folder, files: onDisk })
  // Some programs let drag what never was a file on the disk.
  for (const { file, path, place } of notes) {
    if (path || typeof file === 'string') continue
    try {
      await addNote(place ? `${folder}/${place}` : folder, file.name.replace(MARKDOWN, ''), await file.text())
    } catch (error) {
      failedFiles += 1
      logger.error('Failed to write uploaded file:', error as Error)
    }
  }
  return { fileCount: notes.length - failedFiles, skippedFiles: files.length - notes.length, failedFiles }
}

/** Lets the person choose files. */
export async function chooseFiles(): Promise<UploadedFile[]> {
  const chosen = await window.api.file.select({
    properties: ['openFile', 'multiSelections'],
    filters: [{ name: 'Markdown', extensions: ['md', 'markdown'] }],
  })
  return (chosen ?? []).map(({ path, origin_name }) => ({ file: path, relativePath: origin_name }))
}

/** Lets the person choose a folder; nothing when they don't. */
export async function chooseFolder(): Promise<UploadedFile[] | undefined> {
  const folder = await window.api.file.selectFolder()
  if (!folder) return undefined
  const root = normalizePathValue(folder).replace(/\/+$/, '')
  const paths = await window.api.file.listDirectory(folder, {
    maxDepth: 0,
    maxEntries: Number.MAX_SAFE_INTEGER,
    includeDirectories: false,
    respectGitignore: false,
  })
  // The folder itself comes along.
  const above = root.slice(0, root.lastIndexOf('/') + 1)
  return paths.map((path) => ({ file: path, relativePath: path.slice(above.length) }))
}

/** The files of a drop, those in dropped folders too. */
export async function readDroppedFiles({ items, files }: DataTransfer): Promise<UploadedFile[]> {
  const entries = Array.from(items, (item) => item.webkitGetAsEntry()).filter((entry) => entry !== null)
  if (entries.length === 0) return Array.from(files, (file) => ({ file, relativePath: file.name }))
  return (await Promise.all(entries.map((entry) => walk(entry, '')))).flat()
}

async function walk(entry: FileSystemEntry, above: string): Promise<UploadedFile[]> {
  const relativePath = above + entry.name
  if (entry.isFile) {
    const file = await new Promise<File>((resolve, reject) =>
      (entry as FileSystemFileEntry).file(resolve, reject),
    )
    return [{ file, relativePath }]
  }
  const reader = (entry as FileSystemDirectoryEntry).createReader()
  const read = () => new Promise<FileSystemEntry[]>((resolve, reject) => reader.readEntries(resolve, reject))
  const found: UploadedFile[] = []
  // They come a hundred at a time.
  for (let batch = await read(); batch.length > 0; batch = await read()) {
    found.push(...(await Promise.all(batch.map((child) => walk(child, `${relativePath}/`)))).flat())
  }
  return found
}
