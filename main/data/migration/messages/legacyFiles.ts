import { mkdir } from 'node:fs/promises'
import path from 'node:path'
import { v5 } from 'uuid'

import { toFileUrl } from '@shared/data/file'
import { type FilePart, withZentriMeta } from '@shared/data/message'
import { isRecord } from '@shared/utils/isRecord'

import { atomicWriteFile } from '../../../core/atomicFiles/atomicWrite'
import { createContentHasherDigest } from '../../../core/atomicFiles/contentHash'
import { extensionOf, mimeTypeOf } from '../../../core/mimeTypes'
import type { DataSource } from '../../db/dataSource'
import { fileEntryTable } from '../../db/schema'
import { blobName } from '../../file/blobName'
import { fileEntryService } from '../../file/FileEntryService'
import { readTime } from '../legacyValues'

/** The store of files: those of the earlier generation are in it by now, under their old ids. */
export interface FileStore {
  database: DataSource
  /** Where it keeps the bytes. */
  filesFolder: string
}

/** A file that a message names by its record. */
export function toFilePart(file: Record<string, unknown>, store: FileStore, fallbackType: string): FilePart {
  const { id, path: storedPath, ext, origin_name: filename } = file
  const entry = typeof id === 'string' ? fileEntryService.findByIdTx(store.database.getDb(), id) : null
  const place = entry?.origin === 'internal' ? pathOf(entry, store) : storedPath
  const part: FilePart = {
    type: 'file',
    mediaType: inferMediaType(ext, fallbackType),
    url: typeof place === 'string' && place ? toFileUrl(place) : '',
    ...(typeof filename === 'string' && filename && { filename }),
  }
  return entry ? withZentriMeta(part, { fileEntryId: entry.id }) : part
}

export function inferMediaType(ext: unknown, fallback: string): string {
  const type = typeof ext === 'string' ? mimeTypeOf(`file.${ext.replace(/^\./, '')}`) : UNKNOWN_TYPE
  return type === UNKNOWN_TYPE ? fallback : type
}

const UNKNOWN_TYPE = mimeTypeOf('')

/** The pictures of a block: a file, an address, or what a model has drawn, which stood in the block itself. */
export async function collectImageFileParts(
  block: Record<string, unknown>,
  store: FileStore,
): Promise<FilePart[]> {
  const { file, url, metadata } = block
  const parts: FilePart[] = []
  const pictures: string[] = []
  if (isRecord(file)) parts.push(toFilePart(file, store, 'image/png'))
  else if (typeof url === 'string' && url) {
    if (BASE64_DATA_URL_RE.test(url)) pictures.push(url)
    else parts.push({ type: 'file', mediaType: 'image/png', url })
  }
  const drawn = isRecord(metadata) ? metadata['generateImageResponse'] : undefined
  if (isRecord(drawn) && drawn['type'] === 'base64' && Array.isArray(drawn['images'])) {
    const texts = drawn['images'].filter((image) => typeof image === 'string' && image !== '')
    pictures.push(...texts.map((text: string) => (text.startsWith('data:') ? text : PNG + text)))
  }
  const kept = new Map<string, FilePart>()
  for (const picture of pictures) {
    const part = await promoteBase64ToFileEntry(picture, store, readTime(block['createdAt']))
    if (part) kept.set(part.url, part)
  }
  return [...parts, ...kept.values()]
}

const PNG = 'data:image/png;base64,'
const BASE64_DATA_URL_RE = /^data:([\w.+-]+\/[\w.+-]+)(?:;[^;,]+)*;base64,/i
const MIGRATED_IMAGE_NAME = 'Image'

/** Takes a picture out of its message into the store of files. Nothing for a text that holds none. */
export async function promoteBase64ToFileEntry(
  dataUrl: string,
  { database, filesFolder }: FileStore,
  createdAt = Date.now(),
): Promise<FilePart | null> {
  const [start, mediaType = ''] = BASE64_DATA_URL_RE.exec(dataUrl) ?? []
  const bytes = Buffer.from(start ? dataUrl.slice(start.length) : '', 'base64')
  if (bytes.length === 0) return null
  const contentHash = createContentHasherDigest(bytes)
  // Named by its content: who begins the migration anew finds the file again and leaves none behind.
  const id = v5(contentHash, v5.URL)
  const ext = extensionOf(mediaType)
  const place = pathOf({ id, ext }, { filesFolder })
  await mkdir(filesFolder, { recursive: true })
  await atomicWriteFile(place, bytes)
  database
    .getDb()
    .insert(fileEntryTable)
    .values({
      id,
      origin: 'internal',
      name: MIGRATED_IMAGE_NAME,
      ext,
      size: bytes.length,
      contentHash,
      createdAt,
      updatedAt: createdAt,
    })
    .onConflictDoNothing()
    .run()
  const filename = blobName(MIGRATED_IMAGE_NAME, ext)
  return withZentriMeta({ type: 'file', mediaType, url: toFileUrl(place), filename }, { fileEntryId: id })
}

const pathOf = (
  { id, ext }: { id: string; ext: string | null },
  { filesFolder }: Pick<FileStore, 'filesFolder'>,
) => path.join(filesFolder, blobName(id, ext))
