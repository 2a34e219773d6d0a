import i18n from '@renderer/i18n'

import { loggerService } from '../LoggerService'
import { isHeavySvg } from './heavyDrawings'
import { createCanvas, encodeCanvas, loadImage } from './loadImage'

const logger = loggerService.withContext('Images')

export async function convertImageToPng(blob: Blob): Promise<Blob> {
  if (blob.type === 'image/png') return blob
  const source = URL.createObjectURL(blob)
  try {
    const image = await loadImage(source, 'Failed to load image for conversion')
    const { canvas, context } = createCanvas(image.naturalWidth, image.naturalHeight)
    context.drawImage(image, 0, 0)
    return await encodeCanvas(canvas, 'image/png', 'Failed to convert image to png')
  } finally {
    URL.revokeObjectURL(source)
  }
}

/** The side of the square picture that stands for an assistant, an app or a person. */
export const ENTITY_IMAGE_DIMENSION = 256
const MOST_BYTES = 10 * 1024 * 1024

/** Why a picture is refused as a logo; nothing when it may be one. */
export const checkEntityImageSize = ({ size }: Blob): string | undefined =>
  size > MOST_BYTES ? i18n.t('error.image_too_large', { megabytes: MOST_BYTES / 1024 / 1024 }) : undefined

/** The middle of the picture, as the bytes of a WebP. */
export async function prepareEntityImageBytes(file: Blob): Promise<Uint8Array<ArrayBuffer>> {
  const address = URL.createObjectURL(file)
  try {
    if (file.type.startsWith('image/svg') && isHeavySvg(await file.text())) {
      throw new Error('The drawing would take the memory of the page')
    }
    // An element, since bitmaps are made of no drawings.
    const image = await loadImage(address, 'The picture could not be read')
    const { naturalWidth: width, naturalHeight: height } = image
    const side = Math.min(width, height)
    const size = ENTITY_IMAGE_DIMENSION
    const { canvas, context } = createCanvas(size, size)
    context.drawImage(image, (width - side) / 2, (height - side) / 2, side, side, 0, 0, size, size)
    const blob = await encodeCanvas(canvas, 'image/webp', 'The picture could not be encoded')
    return new Uint8Array(await blob.arrayBuffer())
  } catch (error) {
    logger.error('Failed to process entity image', error)
    throw new Error(i18n.t('message.error.image_process_failed'), { cause: error })
  } finally {
    URL.revokeObjectURL(address)
  }
}
