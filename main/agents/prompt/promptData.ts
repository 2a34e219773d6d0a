import fs from 'node:fs/promises'

import { loggerService } from '../../core/logger'
import { isMissing } from '../../files/pathGuards'
import { findAgentFile } from '../dataDirectory'

const logger = loggerService.withContext('PromptBuilder')

/** So much of a file is read to the model. */
const MOST_CHARACTERS = 20_000

/** What an agent keeps about itself and its user. Empty when there is no such file; links are not followed. */
export async function readPromptFile(folder: string, name: string): Promise<string> {
  const file = await findOrSkip(folder, name)
  if (!file) return ''
  const text = (await fs.readFile(file, 'utf8')).trim()
  if (text.length <= MOST_CHARACTERS) return text
  // Whoever writes the file anew would forget what it has not seen.
  return `${text.slice(0, MOST_CHARACTERS).toWellFormed()}\n[…]\n\nThe rest is left out here. Read the whole file before you change it.`
}

async function findOrSkip(folder: string, name: string): Promise<string | undefined> {
  try {
    return await findAgentFile(folder, name)
  } catch (error) {
    if (!isMissing(error)) logger.warn('Ignoring a file of the agent', { folder, name }, error)
    return undefined
  }
}
