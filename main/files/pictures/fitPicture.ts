import { once } from 'node:events'
import { Worker } from 'node:worker_threads'

import { KeyedMutex } from '@shared/utils/keyedMutex'
import { imageSize } from 'image-size'

import { scriptFile } from '../../core/scripts'

const WORKER = scriptFile('files/pictures/pictureWorker')

export interface PictureLimits {
  bytes: number
  /** Of its longer side, in pixels. */
  side: number
}

interface Picture {
  mediaType: string
  /** In Base64. */
  data: string
}

/** By the first bytes: people rename pictures. */
const MEDIA_TYPES: Record<string, string> = { jpg: 'image/jpeg', png: 'image/png', webp: 'image/webp' }

/**
 * The picture as it is, if it is small, upright and of a common kind; undefined if it has to be made anew. Models don't turn the
 * photos of phones, which lie on their side with a word on it.
 */
export function findFitting({ data }: Picture, limits: PictureLimits): Picture | undefined {
  const { width, height, type = '', orientation = 1 } = measure(data) ?? {}
  const mediaType = MEDIA_TYPES[type]
  const isSmall = data.length * 0.75 <= limits.bytes && Math.max(width ?? 0, height ?? 0) <= limits.side
  return mediaType && isSmall && orientation === 1 ? { data, mediaType } : undefined
}

const MAX_PIXELS = 150_000_000

/** Null for what is no picture, or takes too much memory to be seen. */
export async function makeFitting({ data }: Picture, limits: PictureLimits): Promise<Picture | null> {
  const { width = 0, height = 0 } = measure(data) ?? {}
  if (width * height > MAX_PIXELS) return null
  // One after the other: an open photo takes 200 MB.
  return turns.runExclusive(WORKER, async () => {
    const workerData = { bytes: Buffer.from(data, 'base64'), limits }
    const worker = new Worker(WORKER, { workerData })
    try {
      const [smaller] = (await once(worker, 'message')) as [Uint8Array]
      return { mediaType: 'image/jpeg', data: Buffer.from(smaller).toString('base64') }
    } catch {
      // The thread ends with an error where the bytes are no picture that it knows.
      return null
    }
  })
}

const turns = new KeyedMutex()

/** Enough for all that stands before the size, such as a small preview. */
const HEAD = 2 ** 19

function measure(data: string): ReturnType<typeof imageSize> | undefined {
  for (const part of [data.slice(0, HEAD), data]) {
    try {
      return imageSize(Buffer.from(part, 'base64'))
    } catch {
      // Its size stands further back, or it is no picture.
    }
  }
  return undefined
}
