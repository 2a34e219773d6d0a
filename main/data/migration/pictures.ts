import { loggerService } from '../../core/logger'
import { type FileStore, readDataUrl, storeFile } from './storeFile'

const logger = loggerService.withContext('Migration')

/** As pages make them: the middle of the picture. */
const SIDE = 256

/** A logo or an avatar that stood in a record, as a file of the store. Nothing for what is no picture. */
export async function storeEntityPicture(
  dataUrl: string,
  store: FileStore,
  entry: { name: string; cleanupPolicy: 'manual' | 'delete_when_unreferenced' },
): Promise<string | undefined> {
  const picture = readDataUrl(dataUrl)
  const bytes = picture && (await toWebp(picture.bytes))
  return bytes && (await storeFile({ ...entry, bytes, mediaType: 'image/webp' }, store)).id
}

async function toWebp(bytes: Buffer): Promise<Buffer | undefined> {
  // It takes time to load, and few people have such a picture.
  const { createCanvas, loadImage } = await import('@napi-rs/canvas')
  try {
    const image = await loadImage(bytes)
    const { width, height } = image
    const side = Math.min(width, height)
    const canvas = createCanvas(SIDE, SIDE)
    canvas
      .getContext('2d')
      .drawImage(image, (width - side) / 2, (height - side) / 2, side, side, 0, 0, SIDE, SIDE)
    return await canvas.encode('webp')
  } catch (error) {
    logger.warn('A picture could not be read', error as Error)
    return undefined
  }
}
