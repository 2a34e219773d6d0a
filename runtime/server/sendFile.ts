import { type FileHandle, open } from 'node:fs/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import path from 'node:path'
import { pipeline } from 'node:stream/promises'

const TYPES: Record<string, string> = {
  aac: 'audio/aac',
  apng: 'image/apng',
  avif: 'image/avif',
  bmp: 'image/bmp',
  css: 'text/css; charset=utf-8',
  csv: 'text/csv; charset=utf-8',
  flac: 'audio/flac',
  gif: 'image/gif',
  heic: 'image/heic',
  htm: 'text/html; charset=utf-8',
  html: 'text/html; charset=utf-8',
  ico: 'image/x-icon',
  jpeg: 'image/jpeg',
  jpg: 'image/jpeg',
  js: 'text/javascript; charset=utf-8',
  json: 'application/json',
  m4a: 'audio/mp4',
  m4v: 'video/mp4',
  map: 'application/json',
  md: 'text/markdown; charset=utf-8',
  mjs: 'text/javascript; charset=utf-8',
  mov: 'video/quicktime',
  mp3: 'audio/mpeg',
  mp4: 'video/mp4',
  mpeg: 'video/mpeg',
  oga: 'audio/ogg',
  ogg: 'audio/ogg',
  ogv: 'video/ogg',
  opus: 'audio/ogg',
  otf: 'font/otf',
  pdf: 'application/pdf',
  png: 'image/png',
  svg: 'image/svg+xml',
  tif: 'image/tiff',
  tiff: 'image/tiff',
  ttf: 'font/ttf',
  txt: 'text/plain; charset=utf-8',
  wasm: 'application/wasm',
  wav: 'audio/wav',
  weba: 'audio/webm',
  webm: 'video/webm',
  webmanifest: 'application/manifest+json',
  webp: 'image/webp',
  woff: 'font/woff',
  woff2: 'font/woff2',
  xml: 'application/xml',
}

export const typeOf = (file: string): string =>
  TYPES[path.extname(file).slice(1).toLowerCase()] ?? 'application/octet-stream'

/**
 * Foreign documents that can hold scripts would run as the application's own page when a frame shows them; the
 * sandbox gives them an origin of their own and no scripts.
 */
export function guardContent(type: string): Record<string, string> {
  const isActive = /html|xml|svg/.test(type)
  return {
    'X-Content-Type-Options': 'nosniff',
    ...(isActive && { 'Content-Security-Policy': "sandbox; default-src 'none'; style-src 'unsafe-inline'" }),
  }
}

/** The file that an address names below a folder; null for one that lies elsewhere, or for no path at all. */
export function fileBelow(folder: string, { pathname }: URL): string | null {
  try {
    const file = path.join(folder, decodeURIComponent(pathname))
    const inside = path.relative(folder, file)
    return inside.startsWith('..') || path.isAbsolute(inside) || file.includes('\0') ? null : file
  } catch {
    return null // It can't be decoded.
  }
}

/** Answers with a file or the asked part of it. */
export async function sendFile(
  request: IncomingMessage,
  response: ServerResponse,
  file: string,
  headers: Record<string, string>,
): Promise<void> {
  let handle: FileHandle | undefined
  try {
    handle = await open(file)
    const stats = await handle.stat()
    if (!stats.isFile()) return refuse(response, 404)

    const tag = `"${stats.size.toString(36)}-${Math.round(stats.mtimeMs).toString(36)}"`
    const common = { 'Content-Type': typeOf(file), ...headers, ETag: tag, 'Accept-Ranges': 'bytes' }
    if (request.headers['if-none-match'] === tag) {
      response.writeHead(304, common).end()
      return
    }
    const isStale = ![undefined, tag].includes(request.headers['if-range'] as string | undefined)
    const range = isStale ? undefined : parseRange(request.headers.range, stats.size)
    if (range === 'unsatisfiable') {
      response.writeHead(416, { 'Content-Range': `bytes */${stats.size}` }).end()
      return
    }
    const { start, end } = range ?? { start: 0, end: stats.size - 1 }
    response.writeHead(range ? 206 : 200, {
      ...common,
      'Content-Length': end - start + 1,
      ...(range && { 'Content-Range': `bytes ${start}-${end}/${stats.size}` }),
    })
    if (request.method === 'HEAD' || end < start) response.end()
    else await pipeline(handle.createReadStream({ start, end, autoClose: false }), response)
  } catch (error) {
    if (response.headersSent) response.destroy()
    else refuse(response, (error as NodeJS.ErrnoException).code === 'EACCES' ? 403 : 404)
  } finally {
    await handle?.close()
  }
}

/** Only one range: browsers ask for no more, and the whole file is always a right answer. */
function parseRange(
  header: string | undefined,
  size: number,
): { start: number; end: number } | 'unsatisfiable' | undefined {
  const [, first, last] = /^bytes=(\d*)-(\d*)$/.exec(header ?? '') ?? []
  if (!first && !last) return undefined
  const start = first ? Number(first) : Math.max(0, size - Number(last))
  const end = first && last ? Math.min(Number(last), size - 1) : size - 1
  return start > end ? 'unsatisfiable' : { start, end }
}

export function refuse(response: ServerResponse, status: number, reason = ''): void {
  response.writeHead(status, { 'Content-Type': 'text/plain; charset=utf-8' }).end(reason)
}
