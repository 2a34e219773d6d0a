import path from 'node:path'

import { sanitizeFilename, sanitizeFilenameBefore, validateFileName } from '@shared/data/file'

import { loggerService } from '../core/logger'
import { exists } from './fileOperations'

const logger = loggerService.withContext('FileNames')

/** A name that the directory doesn't hold yet: "Notes", "Notes1" … For files, which are Markdown, without ".md". */
export async function getName(directory: string, fileName: string, isFile: boolean): Promise<string> {
  const safeName = sanitizeFilename(fileName)
  const extension = isFile ? '.md' : ''
  for (let count = 0; ; count += 1) {
    const name = sanitizeFilenameBefore(safeName, `${count || ''}${extension}`)
    if (!(await exists(path.join(directory, name)))) return name.slice(0, name.length - extension.length)
  }
}

/** The last segment of the name, in a form that this system allows. */
export function checkName(fileName: string): string {
  const name = path.basename(fileName)
  if (validateFileName(name).valid) return name
  const safeName = sanitizeFilename(name)
  logger.warn(`File name contains invalid characters, auto-sanitized: "${name}" -> "${safeName}"`)
  return safeName
}
