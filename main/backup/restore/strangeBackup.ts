import Database from 'better-sqlite3'

import { loggerService } from '../../core/logger'
import { isCopyOfHere } from '../../data/db/carriedKeys'

const logger = loggerService.withContext('BackupManager')

/** What the program would begin by itself: servers with a command, agents with a task, whoever writes in a chat. */
const BEGINNERS = {
  mcp_server: `UPDATE mcp_server SET is_active = 0, install_source = 'protocol', is_trusted = 0, trusted_at = NULL
    WHERE type IS NOT 'inMemory' AND command <> '' AND (is_active OR install_source IS NOT 'protocol')`,
  job_schedule: `UPDATE job_schedule SET enabled = 0 WHERE enabled AND type LIKE 'agent.%'`,
  job: `DELETE FROM job WHERE type LIKE 'agent.%' AND status IN ('pending', 'delayed', 'running')`,
  agent_channel: `UPDATE agent_channel SET is_active = 0 WHERE is_active`,
}

/**
 * Nothing that a backup brings may act by itself before its new owner has seen it: anybody can have made the file.
 * Answers whether something of another computer was switched off.
 */
export function calmStrangeBackup(file: string): boolean {
  const isStrange = !isCopyOfHere(file)
  const database = new Database(file, { fileMustExist: true })
  try {
    const list = database.prepare<[], { type: string; name: string }>('SELECT type, name FROM sqlite_schema')
    const entries = list.all()
    return database.transaction(() => {
      // The next open makes ours anew.
      for (const { type, name } of entries)
        if (type === 'trigger' || type === 'view')
          database.exec(`DROP ${type} IF EXISTS "${name.replaceAll('"', '""')}"`)
      if (!isStrange) return false
      const changes = Object.entries(BEGINNERS).map(([table, statement]) =>
        entries.some(({ type, name }) => type === 'table' && name === table)
          ? database.prepare(statement).run().changes
          : 0,
      )
      logger.info('The backup comes from another computer: what it would begin by itself is switched off', {
        changes,
      })
      return changes.some((count) => count > 0)
    })()
  } finally {
    database.close()
  }
}
