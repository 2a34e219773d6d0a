import { sanitizeFilename, validateFileName } from '../../../shared/data/file/fileName.ts'

/**
 * Where an entry comes to lie. People move from one system to another with a backup, and Windows refuses some names of
 * the others; behind a colon it would even hide the file in another one.
 */
export function toUnpackedName(entryName: string, platform: string = process.platform): string {
  if (platform !== 'win32') return entryName
  const isHeld = (segment: string) => !segment || validateFileName(segment, platform).valid
  const segments = entryName.split('/').map((name) => (isHeld(name) ? name : sanitizeFilename(name)))
  return segments.join('/')
}
