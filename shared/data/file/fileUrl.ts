import { type AbsoluteFilePath, AbsoluteFilePathSchema } from './fileSchemas'

const DRIVE = /^[A-Za-z]:$/

/** The parent folder of a path. A root, and a name without any folder, are returned unchanged. */
export function dirnameSimple(path: string): AbsoluteFilePath {
  const end = Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\'))
  if (end < 0) return path as AbsoluteFilePath
  const folder = path.slice(0, end)
  if (/^\\\\[^\\]*$/.test(folder)) return path as AbsoluteFilePath
  return AbsoluteFilePathSchema.parse(end === 0 || DRIVE.test(folder) ? path.slice(0, end + 1) : folder)
}

/** Converts a path into a file URL: "C:\a b" is "file:///C:/a%20b", "\\server\share" is "file://server/share". */
export function toFileUrl(path: string): string {
  // In Unix paths a backslash is an ordinary character.
  const slashed = isUnixPath(path) ? path : path.replaceAll('\\', '/')
  const rooted = /^[A-Za-z]:/.test(slashed) ? `/${slashed}` : slashed
  const encoded = rooted
    .split('/')
    .map((segment) => (DRIVE.test(segment) ? segment : encodeURIComponent(segment)))
    .join('/')
  return encoded.startsWith('//') ? `file:${encoded}` : `file://${encoded}`
}

const isUnixPath = (path: string) => path.startsWith('/')

/** Converts a file URL into a path, with "/" between the segments on every system. */
export function fileUrlToPath(fileUrl: string | URL): string {
  const { protocol, host, pathname } = new URL(fileUrl)
  if (protocol !== 'file:') throw new TypeError('Expected a file:// URL')
  const path = decodeURIComponent(pathname)
  if (host) return `//${host}${path}`
  return /^\/[A-Za-z]:\//.test(path) ? path.slice(1) : path
}
