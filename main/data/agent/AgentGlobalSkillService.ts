import { DataApiErrorFactory } from '@shared/data/api/errors'
import type { Skill } from '@shared/data/skill'
import { and, eq, or } from 'drizzle-orm'

import { notifyDataApiDataChange } from '../api/dataChange'
import { defaultHandlersFor, withSqliteErrors } from '../db/constraints'
import { applicationDatabase, containsText, type DataSource, isOneOf, orderOfNames } from '../db/dataSource'
import type { DbOrTx, Tx } from '../db/DbService'
import { timesOf } from '../db/rows'
import { agentGlobalSkillTable, agentSkillTable } from '../db/schema'
import { registerDataService } from '../registry'

type SkillRow = typeof agentGlobalSkillTable.$inferSelect
type NewSkillRow = typeof agentGlobalSkillTable.$inferInsert

type NewSkill = Omit<NewSkillRow, 'id' | 'sourceTags' | 'createdAt' | 'updatedAt'> & { tags: string[] }
type SkillChanges = Partial<
  Pick<NewSkill, 'name' | 'description' | 'sourceUrl' | 'author' | 'version' | 'tags' | 'contentHash'>
>

/** The skills in the library, and which agent has which of them switched on. Their folders are not its matter. */
export class AgentGlobalSkillService {
  constructor(private readonly database: DataSource = applicationDatabase) {}

  getById(id: string): Skill | undefined {
    const row = this.database
      .getDb()
      .select()
      .from(agentGlobalSkillTable)
      .where(eq(agentGlobalSkillTable.id, id))
      .get()
    return row && rowToSkill(row)
  }

  listAll(): Skill[] {
    return this.list()
  }

  /** By name. With an agent, `isEnabled` tells whether that agent has the skill switched on. */
  list({ agentId, search }: { agentId?: string; search?: string } = {}): Skill[] {
    const db = this.database.getDb()
    const { name, description } = agentGlobalSkillTable
    const rows = db
      .select()
      .from(agentGlobalSkillTable)
      .where(search ? or(containsText(db, name, search), containsText(db, description, search)) : undefined)
      .orderBy(orderOfNames(db, name), agentGlobalSkillTable.id)
      .all()
    if (agentId === undefined) return rows.map(rowToSkill)
    const enabled = readEnabledIds(db, agentId)
    return rows.map((row) => ({ ...rowToSkill(row), isEnabled: enabled.has(row.id) }))
  }

  insert({ tags, ...columns }: NewSkill): Skill {
    const row = withSqliteErrors(
      () =>
        this.database
          .getDb()
          .insert(agentGlobalSkillTable)
          .values({ ...columns, sourceTags: tags })
          .returning()
          .get(),
      defaultHandlersFor('Skill', columns.folderName),
    )
    announce()
    return rowToSkill(row)
  }

  update(id: string, { tags, ...columns }: SkillChanges): Skill {
    const row = this.database
      .getDb()
      .update(agentGlobalSkillTable)
      .set({ ...columns, sourceTags: tags, updatedAt: Date.now() })
      .where(eq(agentGlobalSkillTable.id, id))
      .returning()
      .get()
    if (!row) throw DataApiErrorFactory.notFound('Skill', id)
    announce()
    return rowToSkill(row)
  }

  /** Agents lose it. */
  deleteById(id: string): void {
    this.database.getDb().delete(agentGlobalSkillTable).where(eq(agentGlobalSkillTable.id, id)).run()
    announce()
  }

  // ---- the skills of an agent -------------------------------------------------------------------------

  assertSkillsExistTx(tx: DbOrTx, ids: readonly string[]): void {
    const rows = tx
      .select({ id: agentGlobalSkillTable.id })
      .from(agentGlobalSkillTable)
      .where(isOneOf(agentGlobalSkillTable.id, ids))
      .all()
    const missing = ids.find((id) => !rows.some((row) => row.id === id))
    if (missing !== undefined) throw DataApiErrorFactory.notFound('Skill', missing)
  }

  upsertJoinTx(tx: Tx, agentId: string, skillId: string, isEnabled: boolean): void {
    tx.insert(agentSkillTable)
      .values({ agentId, skillId, isEnabled })
      .onConflictDoUpdate({
        target: [agentSkillTable.agentId, agentSkillTable.skillId],
        set: { isEnabled, updatedAt: Date.now() },
      })
      .run()
  }
}

export const agentGlobalSkillService = new AgentGlobalSkillService()
registerDataService('AgentGlobalSkillService', agentGlobalSkillService)

function readEnabledIds(db: DbOrTx, agentId: string): Set<string> {
  const rows = db
    .select({ id: agentSkillTable.skillId })
    .from(agentSkillTable)
    .where(and(eq(agentSkillTable.agentId, agentId), eq(agentSkillTable.isEnabled, true)))
    .all()
  return new Set(rows.map((row) => row.id))
}

const rowToSkill = (row: SkillRow): Skill => ({ ...row, ...timesOf(row) })

const announce = () => notifyDataApiDataChange([{ endpoint: '/skills' }])
