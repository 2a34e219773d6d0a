import path from 'node:path'

import { sanitizeFilename, validateFileName } from '@shared/data/file'

import { loggerService } from '../core/logger'
import { exists } from './fileOperations'

const logger = loggerService.withContext('FileNames')

/** A name that the directory doesn't hold yet: "Notes", "Notes1" … For files, which are Markdown, without ".md". */
export async function getName(directory: string, fileName: string, isFile: boolean): Promise<string> {
  const safeName = sanitizeFilename(fileName)
  const extension = isFile ? '.md' : ''
  let name = safeName
  for (let count = 1; await exists(path.join(directory, name + extension)); count += 1)
    name = safeName + count
  return name
}

/** The last segment of the name, in a form that this system allows. */
export function checkName(fileName: string): string {
  const name = path.basename(fileName)
  if (validateFileName(name).valid) return name
  const safeName = sanitizeFilename(name)
  logger.warn(`File name contains invalid characters, auto-sanitized: "${name}" -> "${safeName}"`)
  return safeName
}
