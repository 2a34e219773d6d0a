import { readFile, realpath } from 'node:fs/promises'
import path from 'node:path'

import { loggerService } from '../../core/logger'
import { isMissing } from '../../files/pathGuards'

const logger = loggerService.withContext('Heartbeat')

const HEARTBEAT_FILE = 'HEARTBEAT.md'

/** What an agent's folder tells it to do now and again. Links may not lead out of the folder. */
export async function readHeartbeat(workspace: string): Promise<string | undefined> {
  const folder = path.resolve(workspace)
  const file = path.join(folder, HEARTBEAT_FILE)
  try {
    const [realFolder, realFile] = await Promise.all([realpath(folder), realpath(file)])
    if (!realFile.startsWith(realFolder.endsWith(path.sep) ? realFolder : realFolder + path.sep)) {
      logger.warn(`Path traversal attempt blocked: ${HEARTBEAT_FILE}`)
      return undefined
    }
    const text = (await readFile(realFile, 'utf8')).trim()
    if (text) logger.info(`Read heartbeat file: ${file}`)
    else logger.debug('Heartbeat file is empty', { file })
    return text || undefined
  } catch (error) {
    if (isMissing(error)) logger.debug(`Heartbeat file not found: ${file}`)
    else logger.error(`Failed to read heartbeat file: ${file}`, error as Error)
    return undefined
  }
}
