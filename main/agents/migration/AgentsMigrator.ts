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

  prepare({ old }: MigrationContext): number {
    if (!old.agents) return 0
    const database = new OldAgentsDatabase(old.agents)
    return Object.keys(TABLES).reduce((sum, table) => sum + database.count(table as keyof typeof TABLES), 0)
  }

  async execute(context: MigrationContext): Promise<void> {
    if (!context.old.agents) return
    const old = new OldAgentsDatabase(context.old.agents)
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
