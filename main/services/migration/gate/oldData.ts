import Database from 'better-sqlite3'
import { existsSync, readFileSync, statSync } from 'node:fs'
import path from 'node:path'

import { isRecord } from '@shared/utils/isRecord'
import { parseJSON } from '@shared/utils/parseJson'

import { loggerService } from '../../../core/logger'
import { MIGRATION_V2_STATUS } from '../../../data/db/migrationStatus'

const logger = loggerService.withContext('MigrationGate')

/** Whether a folder holds data of the previous generation. `version.log` says nothing: this one writes it too. */
export function hasV1Data(folder: string): boolean {
  const has = (entry: string) => existsSync(path.join(folder, entry))
  return (
    (has('IndexedDB') && has('Local Storage/leveldb')) ||
    has('Data/agents.db') ||
    has('agents.db') ||
    configHasKeys(path.join(folder, 'config.json'))
  )
}

function configHasKeys(file: string): boolean {
  if (!existsSync(file)) return false
  const config = parseJSON(readFileSync(file, 'utf8'))
  return isRecord(config) && Object.keys(config).length > 0
}

/**
 * Whether somebody has to be asked for old data before this database is used: there is none yet, or it was only made
 * here and nobody has written anything since. What is empty or damaged is for the `DbService` to tell.
 */
export function isNewDatabase(file: string): boolean {
  const stats = statSync(file, { throwIfNoEntry: false })
  if (!stats) return true
  if (stats.size === 0) return false
  try {
    const db = new Database(file, { readonly: true })
    try {
      const status = db.prepare('SELECT value FROM app_state WHERE key = ?').pluck().get(MIGRATION_V2_STATUS)
      const record = typeof status === 'string' ? parseJSON(status) : undefined
      if (isRecord(record) && record.isLegacyDataSettled === true) return false
      return !db.prepare(ANY_MESSAGE).get()
    } finally {
      db.close()
    }
  } catch (error) {
    logger.warn('The database cannot be asked for old data', error)
    return false
  }
}

const ANY_MESSAGE = `SELECT 1 FROM message WHERE role != 'root'
  UNION ALL SELECT 1 FROM agent_session_message LIMIT 1`
