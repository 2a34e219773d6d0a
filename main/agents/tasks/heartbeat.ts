import { readFile } from 'node:fs/promises'
import path from 'node:path'

import { loggerService } from '../../core/logger'
import { isMissing, isRealPathInside } from '../../files/pathGuards'

const logger = loggerService.withContext('Heartbeat')

const HEARTBEAT_FILE = 'HEARTBEAT.md'

/** What an agent's folder tells it to do now and again. Links may not lead out of the folder. */
export async function readHeartbeat(workspace: string): Promise<string | undefined> {
  const file = path.join(path.resolve(workspace), HEARTBEAT_FILE)
  try {
    if (!(await isRealPathInside(file, workspace))) {
      logger.warn(`Path traversal attempt blocked: ${HEARTBEAT_FILE}`)
      return undefined
    }
    const text = (await readFile(file, 'utf8')).trim()
    if (text) logger.info(`Read heartbeat file: ${file}`)
    else logger.debug('Heartbeat file is empty', { file })
    return text || undefined
  } catch (error) {
    if (isMissing(error)) logger.debug(`Heartbeat file not found: ${file}`)
    else logger.error(`Failed to read heartbeat file: ${file}`, error as Error)
    return undefined
  }
}
