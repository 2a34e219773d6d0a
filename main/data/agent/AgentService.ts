import {
  type Agent,
  type AgentConfiguration,
  applyAgentConfigurationPatch,
  type CreateAgent,
  type UpdateAgent,
} from '@shared/data/agent'
import { DataApiErrorFactory } from '@shared/data/api/errors'
import type { Anchor, Move } from '@shared/data/api/order'
import type { EntitySearchHit } from '@shared/data/entity'
import { isGatewayRoutableModel } from '@shared/data/model'
import { includesText } from '@shared/utils/searchPattern'
import { and, asc, count, desc, eq, gte, or, type SQL, sql } from 'drizzle-orm'
import { v4 } from 'uuid'

import { t } from '../../core/i18n'
import { Emitter } from '../../core/lifecycle'
import { loggerService } from '../../core/logger'
import { notifyDataApiDataChange } from '../api/dataChange'
import { defaultHandlersFor, withSqliteErrors } from '../db/constraints'
import { applicationDatabase, containsText, type DataSource, isOneOf } from '../db/dataSource'
import type { DbOrTx, Tx } from '../db/DbService'
import { moveRows } from '../db/moveRows'
import { insertWithOrderKey } from '../db/orderKeys'
import { timestampToISO } from '../db/rows'
import {
  agentKnowledgeBaseTable,
  agentMcpServerTable,
  agentTable,
  knowledgeBaseTable,
  pinTable,
} from '../db/schema'
import { keepStoredValues } from '../db/secretValues'
import { modelService } from '../model/ModelService'
import { onAgentsLoseModel } from '../model/modelUse'
import { pinService } from '../pin/PinService'
import { registerDataService } from '../registry'
import { agentGlobalSkillService } from './AgentGlobalSkillService'
import {
  type AgentRow,
  configurationOf,
  findAgentRow,
  isLiveAgent,
  replaceAgentLinksTx,
  toAgents,
} from './agentRows'
import { agentSessionService } from './AgentSessionService'

const logger = loggerService.withContext('DataApi:AgentService')

interface ListAgents {
  search?: string
  sortBy?: 'orderKey' | 'name' | 'createdAt' | 'updatedAt'
  sortOrder?: 'asc' | 'desc'
  limit?: number
  offset?: number
}

/** `updates` holds the fields that were asked to change; their new values stand in `agent`. */
export interface AgentUpdated {
  agentId: string
  updates: UpdateAgent
  agent: Agent
}

type AgentSearchHit = EntitySearchHit<'agent', { agentId: string }>

type NewAgentRow = Omit<typeof agentTable.$inferInsert, 'id' | 'orderKey' | 'createdAt' | 'updatedAt'>

interface BuiltinAgent {
  builtinRole: string
  type: string
  name: string
  configuration: AgentConfiguration
  preferredModelId?: string
}

/** Of an agent whose user said nothing about it. */
export const USUAL_INSTRUCTIONS = 'You are a helpful assistant.'

/** Agents, those of the application's own among them: these carry a role in their configuration. */
export class AgentService {
  private readonly created = new Emitter<{ agentId: string; agent: Agent }>()
  private readonly updated = new Emitter<AgentUpdated>()
  private readonly deleted = new Emitter<{ agentId: string }>()
  readonly onAgentCreated = this.created.event
  readonly onAgentUpdated = this.updated.event
  /** Whatever works for the agent, in the sessions that it leaves behind too, gives up. */
  readonly onAgentDeleted = this.deleted.event

  constructor(private readonly database: DataSource = applicationDatabase) {
    onAgentsLoseModel((ids) => this.emitAgentUpdatedForIds(ids, 'model', 'planModel', 'smallModel'))
  }

  // ---- reading ----------------------------------------------------------------------------------------

  getAgent(id: string): Agent | null {
    const db = this.database.getDb()
    const row = findAgentRow(db, id)
    return row ? toAgents(db, [row])[0]! : null
  }

  findAgentRow(id: string, options?: { includeDeleted?: boolean }): AgentRow | undefined {
    return findAgentRow(this.database.getDb(), id, options)
  }

  agentExists(id: string): boolean {
    return this.findAgentRow(id) !== undefined
  }

  /** Pinned agents first, except in the order of their last change. */
  listAgents({ search, sortBy = 'orderKey', sortOrder, limit, offset = 0 }: ListAgents = {}): {
    agents: Agent[]
    total: number
  } {
    const db = this.database.getDb()
    const isWanted = and(isLiveAgent, search ? buildAgentSearchPredicate(db, search) : undefined)
    const direction = (sortOrder ?? (sortBy === 'orderKey' ? 'asc' : 'desc')) === 'asc' ? asc : desc
    const order = [direction(agentTable[sortBy]), direction(agentTable.id)]
    const pinnedFirst = [sql`${pinTable.orderKey} is null`, pinTable.orderKey]
    const rows = db
      .select({ agent: agentTable })
      .from(agentTable)
      .leftJoin(pinTable, and(eq(pinTable.entityType, 'agent'), eq(pinTable.entityId, agentTable.id)))
      .where(isWanted)
      .orderBy(...(sortBy === 'updatedAt' ? order : [...pinnedFirst, ...order]))
      .limit(limit ?? -1)
      .offset(limit === undefined ? 0 : offset)
      .all()
    const { total } = db.select({ total: count() }).from(agentTable).where(isWanted).get()!
    const agents = toAgents(
      db,
      rows.map((row) => row.agent),
    )
    return { agents, total }
  }

  search({ q, limit, updatedAtFrom = 0 }: { q: string; limit: number; updatedAtFrom?: number }) {
    const db = this.database.getDb()
    const rows = db
      .select()
      .from(agentTable)
      .where(and(isLiveAgent, buildAgentSearchPredicate(db, q), gte(agentTable.updatedAt, updatedAtFrom)))
      .orderBy(desc(agentTable.updatedAt), agentTable.id)
      .limit(limit)
      .all()
    return rows.map((row): AgentSearchHit => {
      const { id, name, description, updatedAt } = row
      const { avatar, builtin_role: role } = configurationOf(row) ?? {}
      const subtitle = description || (role === ASSISTANT_ROLE && describeBuiltinAssistant())
      return {
        type: 'agent',
        id,
        title: name,
        ...(subtitle && { subtitle }),
        ...(avatar && { emoji: avatar }),
        updatedAt: timestampToISO(updatedAt),
        target: { agentId: id },
      }
    })
  }

  // ---- creating ---------------------------------------------------------------------------------------

  /** The id also names the folder of the agent, which is there already. */
  createAgentWithId(id: string, input: CreateAgent): Agent {
    const { mcps, knowledgeBaseIds, skillIds = [], ...columns } = input
    if (input.configuration?.builtin_role !== undefined) {
      throw DataApiErrorFactory.invalidOperation(
        'create agent',
        'configuration.builtin_role is reserved for system agents',
      )
    }
    const agent = withSqliteErrors(
      () =>
        this.database.withWriteTx((tx) => {
          agentGlobalSkillService.assertSkillsExistTx(tx, skillIds)
          this.assertKnowledgeBasesExistTx(tx, knowledgeBaseIds ?? [])
          const row = this.createAgentTx(tx, id, {
            ...columns,
            name: input.name || 'New Agent',
            instructions: input.instructions || USUAL_INSTRUCTIONS,
          })
          replaceAgentLinksTx(tx, id, { mcps, knowledgeBaseIds })
          for (const skillId of skillIds) agentGlobalSkillService.upsertJoinTx(tx, id, skillId, true)
          return toAgents(tx, [row])[0]!
        }),
      defaultHandlersFor('Agent', id),
    )
    logger.info('Created agent', { id })
    this.emitAgentCreated(agent)
    return agent
  }

  /** At the end of the list. */
  createAgentTx(tx: Tx, id: string, values: NewAgentRow): AgentRow {
    return insertWithOrderKey(tx, agentTable, { ...values, id })
  }

  /** For whoever created an agent in a transaction of their own, once that is committed. */
  emitAgentCreated(agent: Agent): void {
    this.created.fire({ agentId: agent.id, agent })
    announce('membership', [agent.id])
  }

  // ---- the application's own agents -------------------------------------------------------------------

  findBuiltinAgentByRoleTx(tx: DbOrTx, role: string, { includeDeleted = false } = {}): AgentRow | undefined {
    return tx
      .select()
      .from(agentTable)
      .where(and(hasRole(role), includeDeleted ? undefined : isLiveAgent))
      .get()
  }

  ensureBuiltinAgent(input: BuiltinAgent): Agent {
    const { agent, created } = this.database.withWriteTx((tx) => this.ensureBuiltinAgentTx(tx, input))
    if (created) this.emitAgentCreated(agent)
    return agent
  }

  /** An agent that is there stays as it is. */
  ensureBuiltinAgentTx(tx: Tx, input: BuiltinAgent): { agent: Agent; created: boolean } {
    const existing = this.findBuiltinAgentByRoleTx(tx, input.builtinRole)
    if (existing) return { agent: toAgents(tx, [existing])[0]!, created: false }
    const preferred = input.preferredModelId ? modelService.findByIdTx(tx, input.preferredModelId) : null
    const row = this.createAgentTx(tx, v4(), {
      type: input.type,
      name: input.name.trim() || 'Built-in Agent',
      description: '',
      instructions: '',
      model: preferred && isGatewayRoutableModel(preferred) ? preferred.id : null,
      configuration: { ...input.configuration, builtin_role: input.builtinRole },
    })
    return { agent: toAgents(tx, [row])[0]!, created: true }
  }

  // ---- changing ---------------------------------------------------------------------------------------

  /** Null when there is no such agent. Environment variables that come back masked stay as they are stored. */
  updateAgent(id: string, patch: UpdateAgent): Agent | null {
    const {
      name,
      instructions,
      configuration,
      mcps,
      knowledgeBaseIds,
      skillUpdates = [],
      ...clearable
    } = patch
    const agent = withSqliteErrors(
      () =>
        this.database.withWriteTx((tx) => {
          const stored = findAgentRow(tx, id)
          if (!stored) return null
          this.assertKnowledgeBasesExistTx(tx, knowledgeBaseIds ?? [])
          agentGlobalSkillService.assertSkillsExistTx(
            tx,
            skillUpdates.map((update) => update.skillId),
          )
          const cleared = Object.entries(clearable).map(([field, value]) => [field, value ?? null])
          const row = tx
            .update(agentTable)
            .set({
              ...Object.fromEntries(cleared),
              name,
              instructions,
              configuration: configuration && mergeConfiguration(stored, configuration),
              updatedAt: Date.now(),
            })
            .where(eq(agentTable.id, id))
            .returning()
            .get()
          replaceAgentLinksTx(tx, id, { mcps, knowledgeBaseIds })
          for (const { skillId, isEnabled } of skillUpdates) {
            agentGlobalSkillService.upsertJoinTx(tx, id, skillId, isEnabled)
          }
          return toAgents(tx, [row])[0]!
        }),
      defaultHandlersFor('Agent', id),
    )
    if (!agent) return null
    logger.info('Updated agent', { id, changes: Object.keys(patch) })
    this.emitAgentUpdated(agent, patch)
    if (skillUpdates.length > 0) notifyDataApiDataChange([{ endpoint: '/skills' }])
    return agent
  }

  reorder(id: string, anchor: Anchor): void {
    this.reorderBatch([{ id, anchor }])
  }

  reorderBatch(moves: Move[]): void {
    if (moves.length === 0) return
    this.database.withWriteTx((tx) => moveRows(tx, 'Agent', agentTable, moves, isLiveAgent))
    const ids = moves.map((move) => move.id)
    logger.info('Reordered agents', { ids })
    announce('projection', ids)
  }

  // ---- servers and knowledge bases that go ------------------------------------------------------------

  /** Answers the agents that had it. Call `emitAgentUpdatedForIds` with them once it is committed. */
  removeMcpFromAllAgentsTx(tx: Tx, mcpServerId: string): string[] {
    const removed = tx
      .delete(agentMcpServerTable)
      .where(eq(agentMcpServerTable.mcpServerId, mcpServerId))
      .returning({ agentId: agentMcpServerTable.agentId })
      .all()
    return removed.map(({ agentId }) => agentId)
  }

  /** Likewise. */
  removeKnowledgeBaseFromAllAgentsTx(tx: Tx, knowledgeBaseId: string): string[] {
    const removed = tx
      .delete(agentKnowledgeBaseTable)
      .where(eq(agentKnowledgeBaseTable.knowledgeBaseId, knowledgeBaseId))
      .returning({ agentId: agentKnowledgeBaseTable.agentId })
      .all()
    return removed.map(({ agentId }) => agentId)
  }

  emitAgentUpdatedForIds(
    agentIds: readonly string[],
    ...changed: ('mcps' | 'knowledgeBaseIds' | 'model' | 'planModel' | 'smallModel')[]
  ): void {
    const db = this.database.getDb()
    const rows = agentIds.flatMap((id) => findAgentRow(db, id) ?? [])
    for (const agent of toAgents(db, rows)) {
      this.emitAgentUpdated(agent, Object.fromEntries(changed.map((field) => [field, agent[field]])))
    }
  }

  private emitAgentUpdated(agent: Agent, updates: UpdateAgent): void {
    this.updated.fire({ agentId: agent.id, updates, agent })
    announce('projection', [agent.id])
  }

  assertKnowledgeBasesExistTx(tx: DbOrTx, ids: readonly string[]): void {
    const rows = tx
      .select({ id: knowledgeBaseTable.id })
      .from(knowledgeBaseTable)
      .where(isOneOf(knowledgeBaseTable.id, ids))
      .all()
    const missing = ids.find((id) => !rows.some((row) => row.id === id))
    if (missing !== undefined) throw DataApiErrorFactory.notFound('KnowledgeBase', missing)
  }

  // ---- deleting ---------------------------------------------------------------------------------------

  /** Sessions that are kept can be read but not go on. */
  deleteAgent(
    id: string,
    { deleteSessions = false }: { deleteSessions?: boolean } = {},
  ): { deleted: boolean; deletedSessionIds: string[] } {
    const deletion = this.database.withWriteTx((tx) => {
      if (!findAgentRow(tx, id)) return null
      const sessions = deleteSessions
        ? agentSessionService.deleteByAgentIdTx(tx, id, { validateAgent: false })
        : { deletedIds: [], taskScheduleIds: agentSessionService.clearTaskSchedulesForAgentTx(tx, id) }
      this.deleteAgentTx(tx, id)
      return sessions
    })
    if (!deletion) return { deleted: false, deletedSessionIds: [] }
    logger.info('Deleted agent', { id, deletedSessions: deletion.deletedIds.length })
    agentSessionService.afterDeletion(deletion)
    this.deleted.fire({ agentId: id })
    announce('membership', [id])
    // Whatever it leaves behind has no agent now.
    notifyDataApiDataChange([
      { endpoint: '/agent-sessions' },
      { endpoint: '/agent-sessions/:sessionId' },
      { endpoint: '/agent-channels' },
      { endpoint: '/agent-channels/:channelId' },
    ])
    return { deleted: true, deletedSessionIds: deletion.deletedIds }
  }

  deleteAgentTx(tx: Tx, id: string): void {
    pinService.purgeForEntityTx(tx, 'agent', id)
    tx.delete(agentTable).where(eq(agentTable.id, id)).run()
  }
}

export const agentService = new AgentService()
registerDataService('AgentService', agentService)

const ASSISTANT_ROLE = 'assistant'

const describeBuiltinAssistant = (): string => t('agent.builtin.zentri_assistant.description')

const hasRole = (role: string): SQL =>
  sql`json_extract(${agentTable.configuration}, '$.builtin_role') = ${role}`

/** The built-in assistant has no description of its own: its text follows the language. */
function buildAgentSearchPredicate(db: DbOrTx, text: string): SQL | undefined {
  const isBuiltinMeant = includesText(describeBuiltinAssistant(), text)
  return or(
    containsText(db, agentTable.name, text),
    containsText(db, agentTable.description, text),
    isBuiltinMeant
      ? and(sql`coalesce(${agentTable.description}, '') = ''`, hasRole(ASSISTANT_ROLE))
      : undefined,
  )
}

function mergeConfiguration(stored: AgentRow, patch: AgentConfiguration): AgentConfiguration {
  const configuration = configurationOf(stored)
  const { env_vars: env } = patch
  return applyAgentConfigurationPatch(configuration, {
    ...patch,
    ...(env && { env_vars: keepStoredValues(env, configuration?.env_vars) }),
  })
}

function announce(kind: 'membership' | 'projection', entityIds: string[]): void {
  notifyDataApiDataChange([
    { endpoint: '/agents', kind, entityIds },
    { endpoint: '/agents/:agentId', entityIds },
  ])
}
