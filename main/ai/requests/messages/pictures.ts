import { createHash } from 'node:crypto'

import type { FilePart } from '@shared/data/message'

import { application } from '../../../core/application'
import { findFitting, makeFitting, type PictureLimits } from '../../../files/pictures/fitPicture'
import { parseDataUrl } from './dataUrl'

/**
 * What all services take: at most 5 MB in Base64 a picture and 32 MB a request, and smaller pictures where there are many.
 * Steps, so that a conversation goes out as before when one picture is added: services keep what they have read.
 */
const LIMITS: readonly ({ count: number; besidePdf: number } & PictureLimits)[] = [
  { count: 5, besidePdf: 2, bytes: 3_750_000, side: 8000 },
  { count: 20, besidePdf: 8, bytes: 900_000, side: 8000 },
  { count: Infinity, besidePdf: Infinity, bytes: 180_000, side: 2000 },
]

export const pictureLimitsFor = (pictures: number, hasPdf = false): PictureLimits =>
  LIMITS.find(({ count, besidePdf }) => pictures <= (hasPdf ? besidePdf : count))!

const CACHE_TTL_MS = 60 * 60 * 1000

type Fitting = ReturnType<typeof makeFitting>

/**
 * The picture in a form and a size that services take: null if it can't be had, undefined if there is no such file. The stored
 * file stays as it is, and each picture is made smaller once, not with every question.
 */
export async function fitPicturePart(
  { limits, fileEntryId }: { limits: PictureLimits; fileEntryId?: string },
  load: () => Promise<FilePart | undefined>,
): Promise<Pick<FilePart, 'url' | 'mediaType'> | null | undefined> {
  const cache = application.get('CacheService')
  const version = fileEntryId && (await findVersion(fileEntryId))
  const known = version && cache.get<Fitting>(keyOf(version, limits))
  if (known) return toUrl(await known)

  const file = await load()
  const { isBase64, data } = parseDataUrl(file?.url ?? '') ?? {}
  // Others are asked for it by its address.
  if (!file || !isBase64 || data === undefined) return file
  const picture = { mediaType: file.mediaType, data }
  const fitting = findFitting(picture, limits)
  if (fitting) return toUrl(fitting)
  const key = keyOf(version || createHash('sha256').update(data).digest('hex'), limits)
  const making = cache.get<Fitting>(key) ?? makeFitting(picture, limits)
  cache.set(key, making, CACHE_TTL_MS)
  return toUrl(await making)
}

const keyOf = (version: string, { bytes }: PictureLimits) => `fitting-picture:${version}:${bytes}`

async function findVersion(fileEntryId: string): Promise<string | undefined> {
  try {
    const { mtime, size } = await application.get('FileManager').getVersion(fileEntryId)
    return `${fileEntryId}:${mtime}:${size}`
  } catch {
    return undefined // Whoever reads the file says what is wrong with it.
  }
}

const toUrl = (picture: Awaited<Fitting>) =>
  picture && { mediaType: picture.mediaType, url: `data:${picture.mediaType};base64,${picture.data}` }
