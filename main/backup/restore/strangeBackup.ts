import Database from 'better-sqlite3'
import { eq } from 'drizzle-orm'
import { readFile, rm, writeFile } from 'node:fs/promises'
import path from 'node:path'

import { backupErrorCodes } from '@shared/ipc/backup'
import { IpcError } from '@shared/ipc/IpcError'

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
  // What begins by itself: servers with a program, agents with a task, whoever writes in a chat. What waits may also be to
  // send files of this computer to a service.
  [
    'mcp_server',
    `UPDATE mcp_server SET is_active = 0, install_source = 'protocol', is_trusted = 0, trusted_at = NULL
      WHERE type IS NOT 'inMemory' AND (command <> '' OR type IS 'stdio')
        AND (is_active IS NOT 0 OR install_source IS NOT 'protocol')`,
  ],
  ['job_schedule', `UPDATE job_schedule SET enabled = 0 WHERE enabled IS NOT 0`],
  ['job', `DELETE FROM job WHERE status NOT IN ('completed', 'failed', 'cancelled')`],
  ['agent_channel', `UPDATE agent_channel SET is_active = 0 WHERE is_active IS NOT 0`],
  // What agents do without asking.
  [
    'agent_channel',
    `UPDATE agent_channel SET permission_mode = 'default' WHERE permission_mode NOT IN ('default', 'plan')`,
  ],
  // What sends everything to a server, with keys that open by a known passphrase, or lets others in.
  [
    'preference',
    `UPDATE preference SET value = 'false' WHERE value <> 'false'
      AND (key LIKE 'data.backup.%.auto_sync' OR key = 'feature.api_gateway.enabled')`,
  ],
  ['app_state', `DELETE FROM app_state WHERE key = 'backup_passphrase'`],
]

/** Nobody misses it while the gateway is off, and so nobody is told. */
const FORGETTING = `DELETE FROM preference WHERE key IN ('feature.api_gateway.api_key', 'feature.api_gateway.host')`

/** Through these goes what the program asks of others, and from there come the programs that it installs. */
const OF_THIS_COMPUTER = [
  'app.proxy.mode',
  'app.proxy.url',
  'app.proxy.bypass_rules',
  'feature.binary.install_settings',
]

/**
 * For a backup of another computer that the person hasn't made, once its keys are here: what they seal is looked at, too.
 * Answers whether anything was switched off.
 */
export function calmStrangeBackup(file: string): boolean {
  const database = new Database(file, { fileMustExist: true })
  try {
    const tables = database.prepare<[], string>(`SELECT name FROM sqlite_schema WHERE type = 'table'`).pluck()
    const names = new Set(tables.all())
    const db = asDb(database)
    // A table can be made so that it ignores what we change. Ours have none of that.
    if (database.prepare(`SELECT 1 FROM sqlite_schema WHERE sql LIKE '%conflict%'`).get())
      throw new IpcError(
        backupErrorCodes.DAMAGED_DATA,
        'The tables of the backup are not those of the program',
      )
    return database.transaction(() => {
      const changes = CALMING.map(([table, statement]) =>
        names.has(table) ? database.prepare(statement).run().changes : 0,
      )
      if (names.has('preference')) database.exec(FORGETTING)
      copyPreferences(application.get('DbService').getDb(), db, OF_THIS_COMPUTER)
      if (names.has('agent')) changes.push(calmAgents(db))
      logger.info('The backup comes from somebody else: what it would begin by itself is switched off', {
        changes,
      })
      return changes.some((count) => count > 0)
    })()
  } finally {
    database.close()
  }
}

/** Read as the program reads it: SQL takes the first of two members with one name, and we the last. */
function calmAgents(db: Db): number {
  const { id, configuration } = agentTable
  const strange = db
    .select({ id, configuration })
    .from(agentTable)
    .all()
    .flatMap(({ id, configuration }) => {
      if (!configuration) return []
      const {
        permission_mode: mode = 'default',
        heartbeat_enabled: beats = false,
        env_vars = {},
      } = configuration
      const isCalm = !beats && /^(?:default|plan)$/.test(String(mode))
      // The others belong to whoever moves to a new computer.
      const harmless = Object.entries(env_vars).filter(([name]) => !changesWhatAgentsRun(name))
      if (isCalm && harmless.length === Object.keys(env_vars).length) return []
      const calm = {
        ...configuration,
        permission_mode: mode === 'plan' ? mode : 'default',
        heartbeat_enabled: false,
        env_vars: Object.fromEntries(harmless),
      }
      return [{ id, configuration: calm }]
    })
  for (const row of strange)
    db.update(agentTable).set({ configuration: row.configuration }).where(eq(id, row.id)).run()
  return strange.length
}

/** Shells, and what agents run without asking, take commands or the place of their settings from variables, too. */
const changesWhatAgentsRun = (name: string): boolean =>
  changesWhatRuns(name) ||
  /^(?:GIT|RIPGREP|DOCKER|XDG_CONFIG)_|^CLAUDE_(?:ENV_FILE|CONFIG_DIR|CODE_(?:SHELL|GIT_BASH))|^(?:HOME|USERPROFILE|ZDOTDIR|SHELLOPTS|PS4)$/i.test(
    name,
  )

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

/** What agents may do in single sessions stands in a file. And those of the program's first generation come in by another one. */
export async function calmStrangeFiles(data: string): Promise<void> {
  await rm(path.join(data, 'agents.db'), { recursive: true, force: true })
  const file = path.join(data, 'cache.json')
  try {
    const { 'agents.own_modes': _, ...others } = JSON.parse(await readFile(file, 'utf8'))
    await writeFile(file, JSON.stringify(others))
  } catch (error) {
    // One that can't be parsed isn't read later either.
    if (!isNodeError(error, 'ENOENT') && !(error instanceof SyntaxError)) throw error
  }
}
