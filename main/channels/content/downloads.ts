import { imageSize } from 'image-size'

import { mimeTypeOf } from '../../core/mimeTypes'
import { fetchRemote, hasMatchingConfiguredOrigin } from '../../web/remoteFetch'
import type { ChannelLogger, ChannelMedia, FileAttachment, ImageAttachment } from '../ChannelAdapter'

/** Of every file that comes or goes through a channel. */
export const MAX_FILE_SIZE_BYTES = 20 * 1024 * 1024
const TIMEOUT_MS = 2 * 60_000

export interface MediaSource {
  url: string
  /** Without one it is taken from the address. */
  filename?: string
  headers?: HeadersInit
  /** It is asked for without the headers, too, when that fails. */
  isMaybePublic?: boolean
  /** The platform's own address, which the person may have led to a server of their network. */
  host?: string
  /** As the platform announces it. */
  size?: number
  /** Where the platform hands out nothing readable. */
  decrypt?(bytes: Buffer): Buffer
  /** False: a page in the place of the file is a refusal. */
  isPage?: boolean
}

/** Loads what came with a message. What can't be had is left out, and the channel's log says why. */
export async function downloadMedia(
  sources: readonly MediaSource[],
  log: ChannelLogger,
): Promise<ChannelMedia> {
  const notes: string[] = []
  const loaded = await Promise.all(
    sources.map(async (source) => {
      try {
        return await download(source).catch((error: unknown) => {
          if (!source.isMaybePublic) throw error
          return download({ ...source, headers: undefined })
        })
      } catch (error) {
        log.warn(`Failed to download ${source.filename ?? 'an attachment'}`, { error })
        notes.push(`[${source.filename ?? 'Attachment'} — download failed]`)
        return undefined
      }
    }),
  )
  const files = loaded.filter((file) => file !== undefined)
  return {
    images: files.filter(({ media_type }) => media_type.startsWith('image/')),
    files: files.filter(({ media_type }) => !media_type.startsWith('image/')),
    notes,
  }
}

async function download(source: MediaSource): Promise<FileAttachment> {
  const { url, filename, headers, host, size = 0, decrypt, isPage } = source
  refuseLarge(size)
  const { bytes, type } = hasMatchingConfiguredOrigin(new URL(url), host)
    ? await fetchFromPlatform(url, headers)
    : await fetchRemote(url, {
        headers,
        maxBytes: MAX_FILE_SIZE_BYTES,
        maxRedirects: 3,
        timeoutMs: TIMEOUT_MS,
      })
  if (isPage === false && type.startsWith('text/html')) throw new Error('The bot may not read files')
  const name = filename ?? decodeURIComponent(new URL(url).pathname.split('/').at(-1)!)
  return decrypt ? toAttachment(decrypt(bytes), name) : toAttachment(bytes, name, type)
}

async function fetchFromPlatform(url: string, headers?: HeadersInit) {
  const response = await fetch(url, { headers, signal: AbortSignal.timeout(TIMEOUT_MS) })
  if (!response.ok) throw new Error(`HTTP error: ${response.status}`)
  refuseLarge(Number(response.headers.get('content-length')))
  const chunks: Uint8Array[] = []
  let size = 0
  for await (const chunk of response.body ?? []) {
    size += chunk.length
    refuseLarge(size)
    chunks.push(chunk)
  }
  return { bytes: Buffer.concat(chunks), type: response.headers.get('content-type') ?? '' }
}

function refuseLarge(size: number): void {
  if (size > MAX_FILE_SIZE_BYTES) throw new Error(`It is larger than ${MAX_FILE_SIZE_BYTES} bytes`)
}

/** For platforms that hand over the bytes themselves. What says of itself that it is an image must be one. */
function toAttachment(bytes: Buffer, filename: string, type = ''): FileAttachment {
  const image = imageTypeOf(bytes)
  const [named = ''] = type.split(';', 1)
  const media_type =
    image ?? (named.trim() && !named.startsWith('image/') ? named.trim() : mimeTypeOf(filename))
  return {
    filename,
    data: bytes.toString('base64'),
    media_type: !image && media_type.startsWith('image/') ? 'application/octet-stream' : media_type,
    size: bytes.length,
  }
}

function imageTypeOf(bytes: Buffer): ImageAttachment['media_type'] | undefined {
  try {
    const { type = '' } = imageSize(bytes)
    return /^(?:png|jpg|gif|webp|bmp|tiff|heif)$/.test(type)
      ? mimeTypeOf(`image.${type === 'heif' ? 'heic' : type}`)
      : undefined
  } catch {
    return undefined // It is something else.
  }
}
