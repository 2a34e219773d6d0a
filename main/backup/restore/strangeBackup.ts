import Database from 'better-sqlite3'
import { eq } from 'drizzle-orm'
import { readFile, writeFile } from 'node:fs/promises'
import path from 'node:path'

import { application } from '../../core/application'
import { isNodeError } from '../../core/fs'
import { loggerService } from '../../core/logger'
import { asDb, type Db } from '../../data/db/connection'
import { copyPreferences } from '../../data/db/preferences'
import { agentTable } from '../../data/db/schema'
import { changesWhatRuns } from '../../services/environment/takeoverVariables'

const logger = loggerService.withContext('BackupManager')

/**
 * Nothing that a backup brings may act by itself, or carry anything off, before its new owner has seen it: anybody can
 * have made the file. Each entry needs its table, which an older backup may lack.
 */
const CALMING: [table: string, statement: string][] = [
  // What begins by itself: servers with a command, agents with a task, whoever writes in a chat.
  [
    'mcp_server',
    `UPDATE mcp_server SET is_active = 0, install_source = 'protocol', is_trusted = 0, trusted_at = NULL
      WHERE type IS NOT 'inMemory' AND command <> '' AND (is_active OR install_source IS NOT 'protocol')`,
  ],
  ['job_schedule', `UPDATE job_schedule SET enabled = 0 WHERE enabled AND type LIKE 'agent.%'`],
  ['job', `DELETE FROM job WHERE type LIKE 'agent.%' AND status IN ('pending', 'delayed', 'running')`],
  ['agent_channel', `UPDATE agent_channel SET is_active = 0 WHERE is_active`],
  // What agents do without asking.
  [
    'agent_channel',
    `UPDATE agent_channel SET permission_mode = 'default' WHERE permission_mode NOT IN ('default', 'plan')`,
  ],
  [
    'agent',
    `UPDATE agent SET configuration = json_set(configuration, '$.permission_mode', 'default')
      WHERE json_extract(configuration, '$.permission_mode') NOT IN ('default', 'plan')`,
  ],
  // What sends everything to a server, with keys that open by a known passphrase, or lets others in.
  [
    'preference',
    `UPDATE preference SET value = 'false' WHERE value <> 'false'
      AND (key LIKE 'data.backup.%.auto_sync' OR key = 'feature.api_gateway.enabled')`,
  ],
  [
    'preference',
    `DELETE FROM preference WHERE key IN ('feature.api_gateway.api_key', 'feature.api_gateway.host')`,
  ],
  ['app_state', `DELETE FROM app_state WHERE key = 'backup_passphrase'`],
]

/** Through these goes what the program asks of others, and from there come the programs that it installs. */
const OF_THIS_COMPUTER = [
  'app.proxy.mode',
  'app.proxy.url',
  'app.proxy.bypass_rules',
  'feature.binary.install_settings',
]

/**
 * For a backup of another computer, once its keys are here: what they seal is looked at, too. Answers whether anything
 * was switched off.
 */
export function calmStrangeBackup(file: string): boolean {
  const database = new Database(file, { fileMustExist: true })
  try {
    const tables = database.prepare<[], string>(`SELECT name FROM sqlite_schema WHERE type = 'table'`).pluck()
    const names = new Set(tables.all())
    const db = asDb(database)
    return database.transaction(() => {
      const changes = CALMING.map(([table, statement]) =>
        names.has(table) ? database.prepare(statement).run().changes : 0,
      )
      copyPreferences(application.get('DbService').getDb(), db, OF_THIS_COMPUTER)
      if (names.has('agent')) changes.push(calmEnvironments(db))
      logger.info('The backup comes from another computer: what it would begin by itself is switched off', {
        changes,
      })
      return changes.some((count) => count > 0)
    })()
  } finally {
    database.close()
  }
}

/** The other variables of agents belong to whoever moves to a new computer. */
function calmEnvironments(db: Db): number {
  const { id, configuration } = agentTable
  const strange = db
    .select({ id, configuration })
    .from(agentTable)
    .all()
    .flatMap(({ id, configuration }) => {
      const all = Object.entries(configuration?.env_vars ?? {})
      const harmless = all.filter(([name]) => !changesWhatAgentsRun(name))
      if (harmless.length === all.length) return []
      return [{ id, configuration: { ...configuration, env_vars: Object.fromEntries(harmless) } }]
    })
  for (const row of strange)
    db.update(agentTable).set({ configuration: row.configuration }).where(eq(id, row.id)).run()
  return strange.length
}

/** Git and the agents' own program take commands from variables of their own. */
const changesWhatAgentsRun = (name: string): boolean =>
  changesWhatRuns(name) || /^(?:GIT_|CLAUDE_CODE_SHELL)/i.test(name)

/** The next open makes ours anew; those of somebody else would act with every write. */
export function dropTriggers(file: string): void {
  const database = new Database(file, { fileMustExist: true })
  try {
    const entries = database
      .prepare<[], { type: string; name: string }>(
        `SELECT type, name FROM sqlite_schema WHERE type IN ('trigger', 'view')`,
      )
      .all()
    database.transaction(() => {
      for (const { type, name } of entries)
        database.exec(`DROP ${type} IF EXISTS "${name.replaceAll('"', '""')}"`)
    })()
  } finally {
    database.close()
  }
}

/** What agents may do in single sessions stands in a file. */
export async function dropOwnModes(data: string): Promise<void> {
  const file = path.join(data, 'cache.json')
  try {
    const { 'agents.own_modes': _, ...others } = JSON.parse(await readFile(file, 'utf8'))
    await writeFile(file, JSON.stringify(others))
  } catch (error) {
    // One that can't be parsed isn't read later either.
    if (!isNodeError(error, 'ENOENT') && !(error instanceof SyntaxError)) throw error
  }
}
