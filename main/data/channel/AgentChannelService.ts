import { isDeepStrictEqual } from 'node:util'

import { DataApiErrorFactory, toDataApiError } from '@shared/data/api/errors'
import {
  type AgentChannel,
  CHANNEL_SECRET_KEYS,
  ChannelConfigSchema,
  type ChannelConfig,
  type ChannelType,
  type CreateAgentChannel,
  type UpdateAgentChannel,
} from '@shared/data/channel'
import { normalizeAgentTaskTemplate } from '@shared/data/job'
import { and, eq } from 'drizzle-orm'

import { Emitter } from '../../core/lifecycle'
import { loggerService } from '../../core/logger'
import { agentTaskService } from '../agent/AgentTaskService'
import { notifyDataApiDataChange } from '../api/dataChange'
import { type ConstraintHandlers, withSqliteErrors } from '../db/constraints'
import { applicationDatabase, type DataSource, isOneOf } from '../db/dataSource'
import type { DbOrTx, Tx } from '../db/DbService'
import { timesOf } from '../db/rows'
import { agentChannelTable, agentChannelTaskTable, jobScheduleTable } from '../db/schema'
import { keepStoredValues, maskValues } from '../db/secretValues'
import { registerDataService } from '../registry'
import { type ChannelChat, findChatOfSession, findSessionOfChat, linkSessionTx } from './channelChats'

const logger = loggerService.withContext('DataApi:AgentChannelService')

/** What a connection is made of: pages send back all of a form, and a new name needs no new one. */
const connectionOf = ({ config, agentId, isActive }: typeof agentChannelTable.$inferSelect) => ({
  config,
  agentId,
  isActive,
})

/** The bots through which agents answer on chat platforms, with their secrets. */
export class AgentChannelService {
  private readonly changed = new Emitter<{ channelId: string; isConnectionChanged: boolean }>()
  /** After the commit. Connections follow. */
  readonly onDidChange = this.changed.event

  constructor(private readonly database: DataSource = applicationDatabase) {}

  listChannels({ agentId, type }: { agentId?: string; type?: ChannelType } = {}): AgentChannel[] {
    return this.database
      .getDb()
      .select()
      .from(agentChannelTable)
      .where(
        and(
          agentId === undefined ? undefined : eq(agentChannelTable.agentId, agentId),
          type && eq(agentChannelTable.type, type),
        ),
      )
      .orderBy(agentChannelTable.createdAt, agentChannelTable.id)
      .all()
      .map(rowToChannel)
  }

  getChannel(id: string): AgentChannel | undefined {
    const row = findRow(this.database.getDb(), id)
    return row && rowToChannel(row)
  }

  /** The channel whose chats are answered in this session, or once were. */
  findBySessionId(sessionId: string): AgentChannel | undefined {
    const db = this.database.getDb()
    const channelId = findChatOfSession(db, sessionId)?.channelId
    const row = db
      .select()
      .from(agentChannelTable)
      .where(channelId ? eq(agentChannelTable.id, channelId) : eq(agentChannelTable.sessionId, sessionId))
      .get()
    return row && rowToChannel(row)
  }

  /** Whose messages are answered in this session. */
  findChat = (sessionId: string): ChannelChat | undefined =>
    findChatOfSession(this.database.getDb(), sessionId)

  /** In which a chat goes on. */
  findChatSessionId(channelId: string, chatId: string): string | undefined {
    return findSessionOfChat(this.database.getDb(), { channelId, chatId })
  }

  /** The chat goes on in this session; those it had before stay known as the channel's. */
  linkChatSession(channelId: string, chatId: string, sessionId: string): void {
    this.database.withWriteTx((tx) => {
      linkSessionTx(tx, sessionId, { channelId, chatId })
      tx.update(agentChannelTable).set({ sessionId }).where(eq(agentChannelTable.id, channelId)).run()
    })
    announce('projection', channelId)
  }

  createChannel({ workspace = { type: 'system' }, ...input }: CreateAgentChannel): AgentChannel {
    const config = parseConfig(input.type, input.config)
    const row = withSqliteErrors(
      () =>
        this.database
          .getDb()
          .insert(agentChannelTable)
          .values({ ...input, workspace, config })
          .returning()
          .get(),
      sqliteHandlers,
    )
    logger.info('Created channel', { id: row.id, type: row.type })
    announce('membership', row.id)
    this.changed.fire({ channelId: row.id, isConnectionChanged: true })
    return rowToChannel(row)
  }

  /**
   * What the configuration doesn't name stays as it is; so does a secret that comes back as a page was shown it, masked.
   */
  updateChannel(id: string, patch: UpdateAgentChannel): AgentChannel {
    let taskIds: string[] = []
    let before: object = {}
    const row = withSqliteErrors(
      () =>
        this.database.withWriteTx((tx) => {
          const stored = findRow(tx, id)
          if (!stored) throw DataApiErrorFactory.notFound('Channel', id)
          before = connectionOf(stored)
          // Its tasks are those of the agent that it leaves.
          if (patch.agentId !== undefined && patch.agentId !== stored.agentId) taskIds = unsubscribeTx(tx, id)
          const config =
            patch.config && parseConfig(stored.type, { ...stored.config, ...patch.config }, stored.config)
          return tx
            .update(agentChannelTable)
            .set({ ...patch, config, updatedAt: Date.now() })
            .where(eq(agentChannelTable.id, id))
            .returning()
            .get()
        }),
      sqliteHandlers,
    )
    logger.info('Updated channel', { id, changes: Object.keys(patch) })
    announce('projection', id, taskIds)
    // Who stores a configuration without any change wants a new connection: to sign in again, for one.
    const isWanted = patch.config !== undefined && Object.keys(patch.config).length === 0
    const isConnectionChanged = isWanted || !isDeepStrictEqual(before, connectionOf(row))
    this.changed.fire({ channelId: id, isConnectionChanged })
    return rowToChannel(row)
  }

  deleteChannel(id: string): void {
    const taskIds = this.database.withWriteTx((tx) => {
      const subscribed = unsubscribeTx(tx, id)
      const { changes } = tx.delete(agentChannelTable).where(eq(agentChannelTable.id, id)).run()
      if (changes === 0) throw DataApiErrorFactory.notFound('Channel', id)
      return subscribed
    })
    logger.info('Deleted channel', { id })
    announce('membership', id, taskIds)
    this.changed.fire({ channelId: id, isConnectionChanged: true })
  }

  // ---- the tasks that report to a channel -------------------------------------------------------------

  listByTaskId(taskId: string): AgentChannel[] {
    return this.database
      .getDb()
      .select({ channel: agentChannelTable })
      .from(agentChannelTaskTable)
      .innerJoin(agentChannelTable, eq(agentChannelTable.id, agentChannelTaskTable.channelId))
      .where(eq(agentChannelTaskTable.taskId, taskId))
      .orderBy(agentChannelTable.createdAt, agentChannelTable.id)
      .all()
      .map(({ channel }) => rowToChannel(channel))
  }

  /** Only channels of the task's own agent may be told. */
  replaceTaskSubscriptionsTx(tx: Tx, taskId: string, channelIds: readonly string[]): void {
    const wanted = [...new Set(channelIds)]
    const schedule = tx
      .select({ template: jobScheduleTable.jobInputTemplate })
      .from(jobScheduleTable)
      .where(eq(jobScheduleTable.id, taskId))
      .get()
    const agentId = normalizeAgentTaskTemplate(schedule?.template)?.agentId
    if (agentId === undefined) throw DataApiErrorFactory.notFound('Task', taskId)
    const own = tx
      .select({ id: agentChannelTable.id })
      .from(agentChannelTable)
      .where(and(eq(agentChannelTable.agentId, agentId), isOneOf(agentChannelTable.id, wanted)))
      .all()
    const stranger = wanted.find((id) => !own.some((channel) => channel.id === id))
    if (stranger !== undefined) throw DataApiErrorFactory.notFound('Channel', stranger)
    tx.delete(agentChannelTaskTable).where(eq(agentChannelTaskTable.taskId, taskId)).run()
    if (wanted.length === 0) return
    tx.insert(agentChannelTaskTable)
      .values(wanted.map((channelId) => ({ channelId, taskId })))
      .run()
  }
}

export const agentChannelService = new AgentChannelService()
registerDataService('AgentChannelService', agentChannelService)

/** For pages that don't edit the channel. */
export const maskChannelSecrets = (channel: AgentChannel): AgentChannel => ({
  ...channel,
  config: { ...channel.config, ...maskValues(secretsOf(channel.config)) } as ChannelConfig,
})

const sqliteHandlers: ConstraintHandlers = {
  foreignKey: () => {
    const message = 'The agent or the session of the channel does not exist'
    return DataApiErrorFactory.validation({ agentId: [message] }, message)
  },
}

type AgentChannelRow = typeof agentChannelTable.$inferSelect

const findRow = (db: DbOrTx, id: string): AgentChannelRow | undefined =>
  db.select().from(agentChannelTable).where(eq(agentChannelTable.id, id)).get()

const unsubscribeTx = (tx: Tx, channelId: string): string[] =>
  tx
    .delete(agentChannelTaskTable)
    .where(eq(agentChannelTaskTable.channelId, channelId))
    .returning()
    .all()
    .map(({ taskId }) => taskId)

function parseConfig(
  type: ChannelType,
  given: Record<string, unknown>,
  stored: Record<string, unknown> = {},
): ChannelConfig {
  const parsed = ChannelConfigSchema.safeParse({
    ...given,
    ...keepStoredValues(secretsOf(given), secretsOf(stored)),
    type,
  })
  if (parsed.success) return parsed.data
  throw toDataApiError(parsed.error, `the configuration of the ${type} channel`)
}

/** Those that are there and not empty. */
function secretsOf(config: Record<string, unknown>): Record<string, string> {
  const secrets = CHANNEL_SECRET_KEYS.flatMap((key) => {
    const value = config[key]
    return typeof value === 'string' && value ? [[key, value]] : []
  })
  return Object.fromEntries(secrets)
}

function rowToChannel(row: AgentChannelRow): AgentChannel {
  const { id, type, name, agentId, sessionId, workspace, isActive, activeChatIds, permissionMode } = row
  return {
    id,
    type,
    name,
    agentId,
    sessionId,
    workspace,
    config: { ...row.config, type } as ChannelConfig,
    isActive,
    activeChatIds,
    permissionMode,
    ...timesOf(row),
  }
}

/** `taskIds`: the tasks that the channel no longer hears of. */
function announce(kind: 'membership' | 'projection', id: string, taskIds: string[] = []): void {
  notifyDataApiDataChange([
    { endpoint: '/agent-channels', kind, entityIds: [id] },
    { endpoint: '/agent-channels/:channelId', entityIds: [id] },
  ])
  if (taskIds.length > 0) agentTaskService.notifyReadModelChange(taskIds)
}
