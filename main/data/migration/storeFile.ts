import { constants, copyFile, mkdir, rename, rm } from 'node:fs/promises'
import path from 'node:path'
import { v5 } from 'uuid'

import type { CleanupPolicy } from '@shared/data/file'

import { atomicWriteFile } from '../../core/atomicFiles/atomicWrite'
import { createContentHasherDigest } from '../../core/atomicFiles/contentHash'
import { temporaryPathFor } from '../../core/atomicFiles/temporaryFiles'
import { isDiskFull } from '../../core/fs'
import { loggerService } from '../../core/logger'
import { extensionOf } from '../../core/mimeTypes'
import type { DataSource } from '../db/dataSource'
import { fileEntryTable } from '../db/schema'
import { blobName } from '../file/blobName'

const logger = loggerService.withContext('Migration')

/** The store of files: those of the earlier generation are in it by now, under their old ids. */
export interface FileStore {
  database: DataSource
  /** Where it keeps the bytes. */
  filesFolder: string
}

interface NewFile {
  name: string
  bytes: Buffer
  mediaType: string
  createdAt?: number
  cleanupPolicy?: CleanupPolicy
}

/** Puts what stood inside of a record into the store of files. */
export async function storeFile(
  { name, bytes, mediaType, createdAt = Date.now(), cleanupPolicy = 'manual' }: NewFile,
  { database, filesFolder }: FileStore,
): Promise<{ id: string; ext: string | null; place: string }> {
  const contentHash = createContentHasherDigest(bytes)
  // Named by its content: who begins the migration anew finds the file again and leaves none behind.
  const id = v5(contentHash, v5.URL)
  const ext = extensionOf(mediaType)
  const place = placeOf({ id, ext }, filesFolder)
  await mkdir(filesFolder, { recursive: true })
  await atomicWriteFile(place, bytes)
  const times = { createdAt, updatedAt: createdAt }
  const insert = database
    .getDb()
    .insert(fileEntryTable)
    .values({ id, origin: 'internal', name, ext, size: bytes.length, contentHash, cleanupPolicy, ...times })
  // The same picture may be a logo, which goes with its app, and the avatar, which stays.
  if (cleanupPolicy === 'manual')
    insert.onConflictDoUpdate({ target: fileEntryTable.id, set: { cleanupPolicy } }).run()
  else insert.onConflictDoNothing().run()
  return { id, ext, place }
}

/**
 * Copies a file of the earlier generation, whole or not at all. False for one that is gone or can't be read; a full disk
 * ends the run, since it would cost every file from here on.
 */
export async function copyOldFile(source: string, target: string): Promise<boolean> {
  const unfinished = temporaryPathFor(target)
  try {
    await copyFile(source, unfinished, constants.COPYFILE_FICLONE)
    await rename(unfinished, target)
    return true
  } catch (error) {
    await rm(unfinished, { force: true })
    if (isDiskFull(error)) throw error
    logger.warn('An old file could not be copied', { source }, error)
    return false
  }
}

export const placeOf = ({ id, ext }: { id: string; ext: string | null }, filesFolder: string): string =>
  path.join(filesFolder, blobName(id, ext))

const BASE64_DATA_URL_RE = /^data:([\w.+-]+\/[\w.+-]+)(?:;[^;,]+)*;base64,/i
export const isPictureText = (text: string): boolean => BASE64_DATA_URL_RE.test(text)

/** Nothing for a text that holds no bytes. */
export function readDataUrl(text: string): { mediaType: string; bytes: Buffer } | undefined {
  const [start, mediaType = ''] = BASE64_DATA_URL_RE.exec(text) ?? []
  const bytes = Buffer.from(start ? text.slice(start.length) : '', 'base64')
  return bytes.length > 0 ? { mediaType, bytes } : undefined
}
