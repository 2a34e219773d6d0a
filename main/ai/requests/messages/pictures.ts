import { createHash } from 'node:crypto'

import type { FilePart } from '@shared/data/message'

import { application } from '../../../core/application'
import { findFitting, makeFitting, type PictureLimits } from '../../../files/pictures/fitPicture'
import { parseDataUrl } from './dataUrl'

/**
 * What all services take: at most 5 MB in Base64 a picture and 32 MB a request, and smaller pictures where there are many.
 * Steps, so that a conversation goes out as before when one picture is added: services keep what they have read.
 */
const LIMITS: readonly ({ count: number } & PictureLimits)[] = [
  { count: 5, bytes: 3_750_000, side: 8000 },
  { count: 20, bytes: 900_000, side: 8000 },
  { count: Infinity, bytes: 180_000, side: 2000 },
]

export const pictureLimitsFor = (pictures: number): PictureLimits =>
  LIMITS.find(({ count }) => pictures <= count)!

const CACHE_TTL_MS = 60 * 60 * 1000

/**
 * The picture in a form and a size that services take, or null if it can't be had. The stored file stays as it is, and each
 * picture is made smaller once, not with every question.
 */
export async function fitPicturePart(part: FilePart, limits: PictureLimits): Promise<FilePart | null> {
  const { isBase64, data } = parseDataUrl(part.url) ?? {}
  // Others are asked for it by its address.
  if (!isBase64 || !data) return part
  const given = { mediaType: part.mediaType, data }
  const fitting = findFitting(given, limits) ?? (await makeOnce(given, limits))
  return (
    fitting && {
      ...part,
      mediaType: fitting.mediaType,
      url: `data:${fitting.mediaType};base64,${fitting.data}`,
    }
  )
}

async function makeOnce(picture: { mediaType: string; data: string }, limits: PictureLimits) {
  const cache = application.get('CacheService')
  const key = `fitting-picture:${limits.bytes}:${createHash('sha256').update(picture.data).digest('hex')}`
  const known = cache.get<ReturnType<typeof makeFitting>>(key)
  if (known) return known
  const making = makeFitting(picture, limits)
  cache.set(key, making, CACHE_TTL_MS)
  return making
}
