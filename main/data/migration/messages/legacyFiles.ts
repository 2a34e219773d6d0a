import { toFileUrl } from '@shared/data/file'
import { type FilePart, withZentriMeta } from '@shared/data/message'
import { isRecord } from '@shared/utils/isRecord'

import { mimeTypeOf } from '../../../core/mimeTypes'
import { blobName } from '../../file/blobName'
import { fileEntryService } from '../../file/FileEntryService'
import { readTime } from '../legacyValues'
import { type FileStore, isPictureText, placeOf, readDataUrl, storeFile } from '../storeFile'

/** A file that a message names by its record. */
export function toFilePart(file: Record<string, unknown>, store: FileStore, fallbackType: string): FilePart {
  const { id, path: storedPath, ext, origin_name: filename } = file
  const entry = typeof id === 'string' ? fileEntryService.findByIdTx(store.database.getDb(), id) : null
  const place = entry?.origin === 'internal' ? placeOf(entry, store.filesFolder) : storedPath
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
    if (isPictureText(url)) pictures.push(url)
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
const MIGRATED_IMAGE_NAME = 'Image'

/** Takes a picture out of its message into the store of files. Nothing for a text that holds none. */
export async function promoteBase64ToFileEntry(
  dataUrl: string,
  store: FileStore,
  createdAt?: number,
): Promise<FilePart | null> {
  const picture = readDataUrl(dataUrl)
  if (!picture) return null
  const { id, ext, place } = await storeFile({ name: MIGRATED_IMAGE_NAME, ...picture, createdAt }, store)
  const filename = blobName(MIGRATED_IMAGE_NAME, ext)
  const { mediaType } = picture
  return withZentriMeta({ type: 'file', mediaType, url: toFileUrl(place), filename }, { fileEntryId: id })
}
