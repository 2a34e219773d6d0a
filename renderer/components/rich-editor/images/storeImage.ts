import { toFileUrl } from '@shared/data/file'

import { shrinkImage } from '@renderer/services/images'
import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('RichEditor')

/** Pictures of a camera. */
const LARGE = 1024 * 1024
const SHORTER_SIDE = 1200

const EXTENSIONS: Readonly<Record<string, string>> = {
  'image/jpeg': 'jpg',
  'image/svg+xml': 'svg',
  'image/x-icon': 'ico',
  'image/vnd.microsoft.icon': 'ico',
  'image/tiff': 'tiff',
  'image/bmp': 'bmp',
  'image/gif': 'gif',
  'image/webp': 'webp',
  'image/avif': 'avif',
}

/** Others would lose their movement or their sharpness. */
const shouldShrink = ({ size, type }: Blob): boolean => size > LARGE && /^image\/(png|jpeg)$/.test(type)

/** Keeps a picture among the managed files, and says how a note refers to it. One that was pasted has no name. */
export async function storeImage(file: File, name = 'Pasted Image'): Promise<{ src: string; alt: string }> {
  const image = shouldShrink(file) ? await shrinkImage(file, SHORTER_SIDE) : file
  const entry = await window.api.file.createInternalEntry({
    source: 'bytes',
    data: new Uint8Array(await image.arrayBuffer()),
    name,
    ext: EXTENSIONS[image.type] ?? 'png',
    cleanupPolicy: 'manual',
  })
  const path = await window.api.file.getPhysicalPath({ id: entry.id })
  logger.info('Image pasted and saved:', entry.id)
  return { src: toFileUrl(path), alt: entry.ext ? `${entry.name}.${entry.ext}` : entry.name }
}

/** The name of a file without its ending. */
export const stemOf = ({ name }: File): string => name.replace(/(?<=.)\.[^.]*$/, '')
