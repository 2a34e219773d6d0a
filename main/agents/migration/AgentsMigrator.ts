import { count } from 'drizzle-orm'

import {
  agentChannelTable,
  agentGlobalSkillTable,
  agentSessionMessageTable,
  agentSessionTable,
  agentTable,
  jobScheduleTable,
} from '../../data/db/schema'
import type { MigrationContext, Migrator } from '../../data/migration/types'
import { copyingOf, writeAgents, writeSkills } from './agentRecords'
import { OldAgentsDatabase } from './OldAgentsDatabase'
import { findProgramFiles } from './oldFolders'
import { writeSessions } from './sessionRecords'
import { writeChannels, writeTasks } from './taskRecords'

/** What is counted, and where it goes. Links go with what they join. */
const TABLES = {
  agents: agentTable,
  skills: agentGlobalSkillTable,
  sessions: agentSessionTable,
  session_messages: agentSessionMessageTable,
  scheduled_tasks: jobScheduleTable,
  channels: agentChannelTable,
} as const

/** Agents with all that belongs to them: their folders, too. */
export class AgentsMigrator implements Migrator {
  readonly id = 'agents'
  private old: OldAgentsDatabase | undefined

  prepare({ old: { agents } }: MigrationContext): number {
    if (!agents) return 0
    const old = new OldAgentsDatabase(agents)
    this.old = old
    const tables = Object.keys(TABLES) as (keyof typeof TABLES)[]
    return tables.reduce((sum, table) => sum + old.count(table), old.damaged.length)
  }

  async execute(context: MigrationContext): Promise<void> {
    const { old } = this
    if (!old) return
    for (const table of old.damaged) context.skip('lost_store', table)
    const files = await findProgramFiles(copyingOf(context, 0))
    await writeAgents(context, old)
    await writeSkills(context, old, files.skills)
    await writeSessions(context, old, files.transcripts)
    await writeChannels(context, old)
    await writeTasks(context, old)
  }

  validate({ database }: MigrationContext): number {
    return Object.values(TABLES).reduce(
      (sum, table) => sum + database.getDb().select({ count: count() }).from(table).get()!.count,
      0,
    )
  }
}
