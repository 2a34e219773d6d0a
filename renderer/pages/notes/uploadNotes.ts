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

/** Copies Markdown files into the folder. */
export async function uploadNotes(
  files: readonly UploadedFile[],
  folder: string,
): Promise<NotesUploadResult> {
  const paths = await Promise.all(files.map(({ file }) => window.api.file.getPathForFile(file)))
  if (paths.every(Boolean)) return window.api.file.batchUploadMarkdown(paths, folder)
  logger.warn('File without path detected, using fallback method')
  return uploadTexts(files, folder)
}

/** For files that never were on the disk. */
async function uploadTexts(files: readonly UploadedFile[], folder: string): Promise<NotesUploadResult> {
  const notes = files.filter(({ file }) => MARKDOWN.test(file.name))
  const result = { fileCount: 0, skippedFiles: files.length - notes.length, failedFiles: 0 }
  for (const { file, relativePath } of notes) {
    const above = relativePath.split('/').slice(0, -1)
    try {
      await addNote([folder, ...above].join('/'), file.name.replace(MARKDOWN, ''), await file.text())
      result.fileCount += 1
    } catch (error) {
      result.failedFiles += 1
      logger.error('Failed to write uploaded file:', error as Error)
    }
  }
  return result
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
