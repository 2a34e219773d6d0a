import type { AbsoluteFilePath } from '@shared/data/file'

import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

import { addNote } from './noteFiles'

const logger = loggerService.withContext('NotesService')

export interface UploadedFile {
  file: File
  /** With the folders below which it was picked or dropped. */
  relativePath: string
}

export interface NotesUploadResult {
  fileCount: number
  skippedFiles: number
  failedFiles: number
}

const MARKDOWN = /\.(?:md|markdown)$/i

/** Copies Markdown files into the folder, with the folders in which they were picked. */
export async function uploadNotes(
  files: readonly UploadedFile[],
  folder: string,
): Promise<NotesUploadResult> {
  const notes = await Promise.all(
    files
      .filter(({ file }) => MARKDOWN.test(file.name))
      .map(async ({ file, relativePath }) => ({
        file,
        path: await window.api.file.getPathForFile(file),
        place: relativePath.split('/').slice(0, -1).join('/'),
      })),
  )
  const onDisk = notes.flatMap(({ path, place }) => (path ? { path: path as AbsoluteFilePath, place } : []))
  let failedFiles = onDisk.length === 0 ? 0 : await ipcApi.request('notes.import', { folder, files: onDisk })
  // Some programs let drag what never was a file on the disk.
  for (const { file, path, place } of notes) {
    if (path) continue
    try {
      await addNote(place ? `${folder}/${place}` : folder, file.name.replace(MARKDOWN, ''), await file.text())
    } catch (error) {
      failedFiles += 1
      logger.error('Failed to write uploaded file:', error as Error)
    }
  }
  return { fileCount: notes.length - failedFiles, skippedFiles: files.length - notes.length, failedFiles }
}

/** The files of a drop, those in dropped folders too. */
export async function readDroppedFiles({ items, files }: DataTransfer): Promise<UploadedFile[]> {
  const entries = Array.from(items, (item) => item.webkitGetAsEntry()).filter((entry) => entry !== null)
  if (entries.length === 0) return toUploads(files)
  return (await Promise.all(entries.map((entry) => walk(entry, '')))).flat()
}

export const toUploads = (files: Iterable<File>): UploadedFile[] =>
  Array.from(files, (file) => ({ file, relativePath: file.webkitRelativePath || file.name }))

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
