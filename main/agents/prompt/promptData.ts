import fs from 'node:fs/promises'
import path from 'node:path'

import { loggerService } from '../../core/logger'

const logger = loggerService.withContext('PromptBuilder')

/** So much of a file is read to the model. */
const MOST_CHARACTERS = 20_000

/** What an agent keeps about itself and its user. Empty when there is no such file; links are not followed. */
export async function readPromptFile(folder: string, name: string): Promise<string> {
  const file = await resolveFile(folder, name)
  if (!file) return ''
  const text = (await fs.readFile(file, 'utf8')).trim()
  return text.length > MOST_CHARACTERS ? `${text.slice(0, MOST_CHARACTERS)}\n[…]` : text
}

/** Whatever the case of its letters. */
async function resolveFile(folder: string, name: string): Promise<string | undefined> {
  const entries = await fs.readdir(folder, { withFileTypes: true }).catch(() => [])
  const entry =
    entries.find((candidate) => candidate.name === name) ??
    entries.find((candidate) => candidate.name.toLowerCase() === name.toLowerCase())
  if (!entry) return undefined
  const file = path.join(folder, entry.name)
  if (entry.isSymbolicLink()) logger.warn('Ignoring symbolic link in agent prompt data', { file })
  return entry.isFile() ? file : undefined
}
