import { mkdir } from 'node:fs/promises'
import path from 'node:path'
import { v5 } from 'uuid'

import type { CleanupPolicy } from '@shared/data/file'

import { atomicWriteFile } from '../../core/atomicFiles/atomicWrite'
import { createContentHasherDigest } from '../../core/atomicFiles/contentHash'
import { extensionOf } from '../../core/mimeTypes'
import type { DataSource } from '../db/dataSource'
import { fileEntryTable } from '../db/schema'
import { blobName } from '../file/blobName'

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
  database
    .getDb()
    .insert(fileEntryTable)
    .values({ id, origin: 'internal', name, ext, size: bytes.length, contentHash, cleanupPolicy, ...times })
    .onConflictDoNothing()
    .run()
  return { id, ext, place }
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
