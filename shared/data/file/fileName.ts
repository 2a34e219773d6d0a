import { SafeExtSchema } from './fileSchemas.ts'

const MAX_LENGTH = 255
const FORBIDDEN_ON_WINDOWS = ['<', '>', ':', '"', '/', '\\', '|', '?', '*']
const RESERVED_ON_WINDOWS = /^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])(?=\.|$)/i

type FileNameValidation = { valid: true } | { valid: false; error: string }

/** Whether a file may bear the name on a platform ("win32", "darwin", "linux"; by default the running one). */
export function validateFileName(fileName: string, platform = runningPlatform()): FileNameValidation {
  const error = findFault(fileName, platform)
  return error ? { valid: false, error } : { valid: true }
}

function findFault(name: string, platform: string): string | undefined {
  if (!name) return 'File name cannot be empty'
  if (name.length > MAX_LENGTH) return 'File name length must be between 1 and 255 characters'
  if (name.includes('\0')) return 'File name cannot contain null characters.'
  if (name === '.' || name === '..') return `File name cannot be "${name}"`
  if (platform === 'win32') {
    if (FORBIDDEN_ON_WINDOWS.some((char) => name.includes(char))) {
      return `File name contains characters not supported by Windows: ${FORBIDDEN_ON_WINDOWS.join(' ')}`
    }
    if (RESERVED_ON_WINDOWS.test(name)) return 'File name is a Windows reserved name.'
    return /[. ]$/.test(name) ? 'File name cannot end with a dot or a space' : undefined
  }
  // On other platforms the limit counts bytes: 100 Chinese characters exceed it.
  if (byteLength(name) > MAX_LENGTH) return 'File name is longer than 255 bytes'
  if (name.includes('/')) return 'File name cannot contain slashes /'
  if (platform === 'darwin' && name.includes(':')) return 'macOS filenames cannot contain a colon :'
  return undefined
}

/** Makes a name valid on every platform, with the same result on each of them. */
export function sanitizeFilename(fileName: string, replacement = '_'): string {
  if (!fileName) return ''
  const trimmed = Array.from(fileName, (char) => (isForbidden(char) ? replacement : char))
    .join('')
    .replace(TRAILING_BLANKS_AND_DOTS, '')
    .replace(RESERVED_ON_WINDOWS, replacement)
  return cutToBytes(trimmed, MAX_LENGTH).replace(TRAILING_BLANKS_AND_DOTS, '') || 'untitled'
}

/** Like `sanitizeFilename`, but the ending stays whole: a name that is too long is cut before it. */
export const sanitizeFilenameBefore = (stem: string, ending: string): string =>
  sanitizeFilename(cutToBytes(stem, MAX_LENGTH - byteLength(ending)) + ending)

/**
 * Replaces characters that file names can't contain by readable ones: "Trip: 9:30 / who?" becomes "Trip – 9.30 - who".
 * To be called before `sanitizeFilename`, which has one replacement for all of them.
 */
export function toFileTitle(title: string): string {
  const name = title
    .replaceAll(/[¿?*"<>]/g, '')
    .replace(/[\s:]+$/, '')
    .replaceAll(/\s*:\s+/g, ' – ')
    .replaceAll(/(?<=\d):(?=\d)/g, '.')
    .replaceAll(/[:/\\|]/g, '-')
  return name.trim() ? name : title
}

const TRAILING_BLANKS_AND_DOTS = /[\s.]+$/u

const isForbidden = (char: string) => char < ' ' || FORBIDDEN_ON_WINDOWS.includes(char)

const byteLength = (text: string) => new TextEncoder().encode(text).length

export function cutToBytes(text: string, limit: number): string {
  let bytes = 0
  let end = 0
  for (const char of text) {
    bytes += byteLength(char)
    if (bytes > limit) break
    end += char.length
  }
  return text.slice(0, end)
}

/** Platform as Node.js names it; pages derive it from their browser. */
function runningPlatform(): string {
  const { process, navigator } = globalThis as {
    process?: { platform?: string }
    navigator?: { platform?: string }
  }
  if (process?.platform) return process.platform
  const name = navigator?.platform ?? ''
  if (name.startsWith('Win')) return 'win32'
  return name.startsWith('Mac') ? 'darwin' : 'linux'
}

/**
 * Splits a file name into a name and an extension without its dot. An unlikely extension stays part of the name:
 * "Minutes 12.05 final" has none, and neither has ".gitignore".
 */
export function splitFileName(fileName: string): { name: string; ext: string | null } {
  const dot = fileName.lastIndexOf('.')
  const ext = fileName.slice(dot + 1)
  const isExtension = dot > 0 && SafeExtSchema.safeParse(ext).success && !/[<>:"|?*]/.test(ext)
  return isExtension ? { name: fileName.slice(0, dot), ext } : { name: fileName, ext: null }
}
