import { formatFileSize } from '@renderer/i18n/formats'

/** Accepted file extensions, keyed by media type, such as "image/png" or "image/*". */
type AcceptedTypes = Record<string, readonly string[]>

export interface FileRules {
  accept?: AcceptedTypes
  /** 0 sets no limit. */
  maxFiles?: number
  maxSize?: number
  minSize?: number
}

export interface FileRejection {
  file: File
  reasons: string[]
}

function isAccepted(file: File, accept: AcceptedTypes): boolean {
  const name = file.name.toLowerCase()
  return Object.entries(accept).some(
    ([type, endings]) =>
      file.type === type ||
      (type.endsWith('/*') && file.type.startsWith(type.slice(0, -1))) ||
      endings.some((ending) => name.endsWith(ending.toLowerCase())),
  )
}

const listInEnglish = new Intl.ListFormat('en', { type: 'conjunction' })

function reasonsAgainst(
  file: File,
  count: number,
  { accept, maxFiles, maxSize, minSize }: FileRules,
): string[] {
  return [
    accept && !isAccepted(file, accept) && `File type must be ${listInEnglish.format(Object.keys(accept))}`,
    maxSize && file.size > maxSize && `File is larger than ${formatFileSize(maxSize)}`,
    minSize && file.size < minSize && `File is smaller than ${formatFileSize(minSize)}`,
    maxFiles && count > maxFiles && 'Too many files',
  ].filter((reason) => typeof reason === 'string')
}

export function sortFiles(
  files: readonly File[],
  rules: FileRules,
): { accepted: File[]; rejections: FileRejection[] } {
  const judged = files.map((file) => ({ file, reasons: reasonsAgainst(file, files.length, rules) }))
  return {
    accepted: judged.filter(({ reasons }) => reasons.length === 0).map(({ file }) => file),
    rejections: judged.filter(({ reasons }) => reasons.length > 0),
  }
}

/** Describes the accepted files, as in "Accepts image/png and image/jpeg less than 5.0 MB". */
export function describeRules({ accept, maxSize, minSize }: FileRules): string {
  const types = accept ? `Accepts ${listInEnglish.format(Object.keys(accept))}` : ''
  if (minSize && maxSize) return `${types} between ${formatFileSize(minSize)} and ${formatFileSize(maxSize)}`
  if (minSize) return `${types} at least ${formatFileSize(minSize)}`
  if (maxSize) return `${types} less than ${formatFileSize(maxSize)}`
  return types
}
