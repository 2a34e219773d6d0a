import type { AbsoluteFilePath } from './fileSchemas'

/** Normalises a path, so that it can serve as a key. It does not read the disk: links stay as they are. */
export function canonicalizeAbsolutePath(path: string): AbsoluteFilePath {
  if (path.includes('\0')) throw new Error('canonicalizeAbsolutePath: input contains null byte')
  if (path.startsWith('\\\\')) {
    throw new Error('canonicalizeAbsolutePath: UNC paths are not supported as canonical keys')
  }
  if (/^[A-Za-z]:[\\/]/.test(path)) {
    const segments = resolveSegments(path.slice(3).split(/[\\/]/))
    return `${path.slice(0, 2).toUpperCase()}\\${segments.join('\\')}` as AbsoluteFilePath
  }
  if (!path.startsWith('/')) throw new Error('canonicalizeAbsolutePath: path must be absolute')
  return `/${resolveSegments(path.slice(1).split('/')).join('/')}` as AbsoluteFilePath
}

function resolveSegments(segments: readonly string[]): string[] {
  const resolved: string[] = []
  for (const segment of segments) {
    if (segment === '..') resolved.pop()
    else if (segment && segment !== '.') resolved.push(segment)
  }
  return resolved
}
