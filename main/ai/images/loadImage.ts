import type { CleanupPolicy, FileEntry } from '@shared/data/file'

import { application } from '../../core/application'
import { t } from '../../core/i18n'
import { localDay } from '../../core/localDay'
import { extensionOf } from '../../core/mimeTypes'
import { type DownloadedImage, downloadImage, resolveTrustedImageMime } from '../../web/downloadImage'

/** A picture in print quality takes more than chats allow for. */
const MAX_IMAGE_BYTES = 200 * 1024 ** 2

interface LoadOptions {
  /** The address of the service that made the picture. */
  apiHost?: string
  signal?: AbortSignal
}

/** Services give their pictures as addresses, data URLs or Base64; from here on they are bytes. */
export async function loadImage(text: string, options: LoadOptions = {}): Promise<DownloadedImage> {
  if (/^https?:/i.test(text)) return downloadImage(text, { ...options, maxBytes: MAX_IMAGE_BYTES })
  const [, declared = '', base64 = text] = /^data:([^;,]*)[^,]*,(.*)$/s.exec(text) ?? []
  const bytes = Buffer.from(base64, 'base64')
  const mediaType = resolveTrustedImageMime(bytes, declared || 'image/png')
  if (bytes.length === 0 || !mediaType)
    throw new Error('The service answered with something that is no image')
  return { bytes, mediaType }
}

export function keepImage(
  { bytes, mediaType }: DownloadedImage,
  cleanupPolicy: CleanupPolicy,
): Promise<FileEntry> {
  const now = new Date()
  const time = now.toTimeString().slice(0, 8).replaceAll(':', '.')
  const name = `${t('files.picture_name')} ${localDay(now)} ${time}`
  const ext = extensionOf(mediaType)
  return application
    .get('FileManager')
    .createInternalEntry({ source: 'bytes', data: bytes, name, ext, cleanupPolicy })
}
