import fs from 'node:fs/promises'
import path from 'node:path'

import { dialogs, type Page } from '@runtime'

import { type FileMetadata, sanitizeFilenameBefore, toFileTitle } from '@shared/data/file'
import type { FileDialogOptions } from '@shared/ipc/fileBridge'

import { application } from '../core/application'
import { atomicWriteFile } from '../core/atomicFiles/atomicWrite'
import { t } from '../core/i18n'
import { loggerService } from '../core/logger'
import { describePickedFile } from './pathFiles'
import { assertOutsideManagedStorageMutation } from './store/blobs'

const logger = loggerService.withContext('FileStorage')

/** The dialog belongs to the window whose page asks. */
function windowOf(page: Page) {
  const windows = application.get('WindowManager')
  return windows.getWindow(windows.getWindowIdByWebContents(page) ?? '')
}

async function choose(page: Page, options: FileDialogOptions): Promise<string[]> {
  return (await dialogs.showOpenDialog(options, windowOf(page))).filePaths
}

export async function selectFiles(
  page: Page,
  options?: FileDialogOptions,
): Promise<FileMetadata[] | undefined> {
  const files = await choose(page, { properties: ['openFile'], ...options })
  return files.length > 0 ? Promise.all(files.map(describePickedFile)) : undefined
}

export async function selectFolder(page: Page, options?: FileDialogOptions): Promise<string | undefined> {
  try {
    const title = t('dialog.select_folder')
    const [folder] = await choose(page, {
      title,
      properties: ['openDirectory', 'createDirectory'],
      ...options,
    })
    return folder
  } catch (error) {
    logger.error('[IPC - Error] An error occurred selecting the folder:', error as Error)
    return undefined
  }
}

/** What a page can't hold in one piece is only named. */
const CONTENT_LIMIT = 2 * 1024 ** 3

export async function openFile(page: Page, options?: FileDialogOptions) {
  try {
    const filters = [{ name: t('dialog.all_files'), extensions: ['*'] }]
    const [filePath] = await choose(page, {
      title: t('dialog.open_file'),
      properties: ['openFile'],
      filters,
      ...options,
    })
    if (!filePath) return undefined
    const { size } = await fs.stat(filePath)
    const description = { fileName: path.basename(filePath), filePath, size }
    return size < CONTENT_LIMIT ? { ...description, content: await fs.readFile(filePath) } : description
  } catch (error) {
    logger.error('[IPC - Error] An error occurred opening the file:', error as Error)
    return undefined
  }
}

export async function saveFile(
  page: Page,
  fileName: string,
  content: string | Uint8Array,
  options?: FileDialogOptions,
): Promise<string | undefined> {
  try {
    const filters = filtersOf(fileName)
    const dialog = { title: t('dialog.save_file'), defaultPath: fileName, filters, ...options }
    return await save(page, dialog, content)
  } catch (error) {
    logger.error('[IPC - Error] An error occurred saving the file:', error as Error)
    throw new Error(`An error occurred saving the file: ${(error as Error).message}`, { cause: error })
  }
}

/** Without its ending no program would open it, so another name gets that, too. Code has many endings, and keeps what is typed. */
function filtersOf(fileName: string) {
  const [, ending] = /\.(md|html|svg|png|jpe?g|webp|gif)$/i.exec(fileName) ?? []
  if (!ending) return undefined
  const extensions = /^jpe?g$/i.test(ending) ? ['jpg', 'jpeg'] : [ending.toLowerCase()]
  return [{ name: ending.toUpperCase(), extensions }]
}

export async function saveImage(page: Page, name: string, image: string): Promise<boolean> {
  const filters = [{ name: t('dialog.png_image'), extensions: ['png'] }]
  try {
    const bytes = Buffer.from(image.replace(/^data:[^,]*,/, ''), 'base64')
    const defaultPath = sanitizeFilenameBefore(toFileTitle(name), '.png')
    return (await save(page, { defaultPath, filters }, bytes)) !== undefined
  } catch (error) {
    logger.error('[IPC - Error] An error occurred saving the image:', error as Error)
    throw error
  }
}

async function save(
  page: Page,
  options: FileDialogOptions,
  data: string | Uint8Array,
): Promise<string | undefined> {
  const { filePath } = await dialogs.showSaveDialog(options, windowOf(page))
  if (!filePath) return undefined
  await assertOutsideManagedStorageMutation(filePath)
  await atomicWriteFile(filePath, data)
  return filePath
}
