import { toFileUrl } from '@shared/data/file'

import { compressImage } from './compressImage'
import i18n from '@renderer/i18n'
import { loadImage } from '@renderer/services/images/loadImage'
import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('RichEditor')

/** Pictures of a camera; a screenshot stays as sharp as it is. */
const LARGE = 1024 * 1024
/** However long it is: a whole page or chat could not be read any more if it had to be as high as wide. */
const BOUNDS = { maxWidth: 1200, maxHeight: Infinity }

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
const shouldCompressImage = ({ size, type }: Blob): boolean =>
  size > LARGE && /^image\/(png|jpeg)$/.test(type)

/** Keeps a picture among the managed files, and says how a note refers to it. One that was pasted has no name. */
export async function storeImage(file: File, name = 'Pasted Image'): Promise<{ src: string; alt: string }> {
  await assertVisible(file)
  let image: Blob = file
  if (shouldCompressImage(file)) {
    logger.info('Image needs compression, compressing...', { size: file.size, name: file.name })
    const outputFormat = file.type.includes('png') ? 'png' : 'jpeg'
    image = await compressImage(file, { ...BOUNDS, quality: 0.8, outputFormat }).catch((cause: unknown) => {
      throw new Error(i18n.t('message.error.image_process_failed'), { cause })
    })
    const ratio = `${(((file.size - image.size) / file.size) * 100).toFixed(1)}%`
    logger.info('Image compressed successfully', { before: file.size, after: image.size, ratio })
  }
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

/** The photos of some phones would be but a broken sign in the note. */
async function assertVisible(image: Blob): Promise<void> {
  const address = URL.createObjectURL(image)
  await loadImage(address, i18n.t('message.error.image_process_failed')).finally(() =>
    URL.revokeObjectURL(address),
  )
}

/** The name of a file without its ending. */
export const stemOf = ({ name }: File): string => name.replace(/(?<=.)\.[^.]*$/, '')
