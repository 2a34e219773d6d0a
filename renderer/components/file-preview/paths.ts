import {
  type AbsoluteFilePath,
  AbsoluteFilePathSchema,
  canonicalizeAbsolutePath,
  splitFileName,
  toFileUrl,
} from '@shared/data/file'

import { toLoadableAddress } from '@renderer/services/fileAddress'

/** One spelling for each file; throws where the path isn't absolute. */
export function normalizeFilePreviewPath(path: string): AbsoluteFilePath {
  const absolute = AbsoluteFilePathSchema.parse(path)
  // Of a network there is no one spelling; trees write its paths with slashes.
  return /^(?:\\\\|\/\/)/.test(absolute) ? absolute : canonicalizeAbsolutePath(absolute)
}

export function getFilePreviewFileName(path: string): string {
  // Elsewhere a backslash may stand in a name.
  const segments = path.startsWith('/') ? path.split('/') : path.split(/[\\/]/)
  return segments.findLast(Boolean) ?? path
}

/** Without its dot, in lower case. */
export const getFilePreviewExtension = (path: string): string =>
  normalizeExt(splitFileName(getFilePreviewFileName(path)).ext ?? '')

export const normalizeExt = (ext: string): string => ext.trim().replace(/^\./, '').toLowerCase()

/** Where this window can load the file from; each refresh key has an address of its own, so that nothing old shows. */
export function toSafeFileUrl(path: string, refreshKey = 0): string {
  const address = toLoadableAddress(toFileUrl(path))
  return refreshKey ? `${address}?refresh=${refreshKey}` : address
}
