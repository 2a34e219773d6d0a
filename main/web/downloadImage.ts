import path from 'node:path'

import { getErrorMessage } from '@shared/utils/errorMessage'

import {
  fetchRemote,
  hasMatchingConfiguredOrigin,
  type RemoteContent,
  sanitizeRemoteUrl,
} from './remoteFetch'
import { isProxyFakeIpError } from './search/lookupFailure'

/** Pictures that services and chats name by their address. What is no picture is refused, whatever it is called. */

export interface DownloadedImage {
  bytes: Buffer<ArrayBuffer>
  mediaType: string
}

interface DownloadOptions {
  /** An address that the user has entered: its host may be on this computer or in its network. */
  apiHost?: string
  maxBytes?: number
  signal?: AbortSignal
}

export const MAX_FILE_SIZE_BYTES = 20 * 1024 ** 2

export async function downloadImage(
  address: string,
  options: DownloadOptions = {},
): Promise<DownloadedImage> {
  const { bytes, type } = await download(sanitizeRemoteUrl(address, options.apiHost), options)
  const mediaType = resolveTrustedImageMime(bytes, type, address)
  if (!mediaType) throw new Error('Downloaded image response has no trustworthy image format')
  return { bytes, mediaType }
}

async function download(
  url: string,
  { apiHost, maxBytes = MAX_FILE_SIZE_BYTES, signal }: DownloadOptions,
): Promise<RemoteContent> {
  const direct = async (): Promise<RemoteContent> => {
    const response = await fetch(url, { redirect: 'error', signal })
    if (!response.ok) throw new Error(`HTTP error: ${response.status}`)
    const bytes = Buffer.from(await response.arrayBuffer())
    if (bytes.length > maxBytes) throw new Error(`Remote response too large: exceeded ${maxBytes} bytes`)
    return { bytes, type: response.headers.get('content-type') ?? '' }
  }
  if (hasMatchingConfiguredOrigin(new URL(url), apiHost)) return direct()
  try {
    return await fetchRemote(url, { signal, maxBytes, maxRedirects: 5 })
  } catch (error) {
    // A proxy on this computer gives every name an address of its own, and knows where it leads.
    if (isProxyFakeIpError(getErrorMessage(error))) return direct()
    throw error
  }
}

// ---- what it is -------------------------------------------------------------------------------------------

const SIGNATURES: readonly [RegExp, string | undefined][] = [
  [/^\x89PNG\r\n/, 'image/png'],
  [/^\xFF\xD8\xFF/, 'image/jpeg'],
  [/^GIF8[79]a/, 'image/gif'],
  [/^RIFF[^]{4}WEBP/, 'image/webp'],
  [/^[^]{4}ftyp(?:avif|avis)/, 'image/avif'],
  [/^[^]{4}ftyp(?:heic|heix|mif1|msf1)/, 'image/heic'],
  [/^(?:II\*\0|MM\0\*)/, 'image/tiff'],
  [/^BM[^]{12}\0/, 'image/bmp'],
  [/^(?:%PDF-|PK|MZ|[^]{4}ftyp|OggS|ID3|RIFF|\s*(?:<!doctype|<html|\{|\[))/i, undefined],
]
const TRUSTED_TYPES: Readonly<Record<string, string>> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  webp: 'image/webp',
  bmp: 'image/bmp',
  avif: 'image/avif',
  heic: 'image/heic',
  tiff: 'image/tiff',
}

/** By its content; where that says nothing, by what the server says, then by its name. */
export function resolveTrustedImageMime(
  bytes: Uint8Array,
  contentType: string,
  address = '',
): string | undefined {
  const head = Buffer.from(bytes.subarray(0, 32)).toString('latin1')
  const known = SIGNATURES.find(([signature]) => signature.test(head))
  if (known) return known[1]
  const named = contentType.split(';')[0]!.trim().toLowerCase().replace('image/jpg', 'image/jpeg')
  if (Object.values(TRUSTED_TYPES).includes(named)) return named
  const extension = path.posix
    .extname(URL.parse(address)?.pathname ?? '')
    .slice(1)
    .toLowerCase()
  return Object.hasOwn(TRUSTED_TYPES, extension) ? TRUSTED_TYPES[extension] : undefined
}
