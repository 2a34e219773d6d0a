import { and, desc, eq, gte, lt, notExists, sql } from 'drizzle-orm'

import type { DbOrTx, Tx } from '../db/DbService'
import { agentSessionTable, appStateTable } from '../db/schema'

/** One conversation on a chat platform. */
export interface ChannelChat {
  channelId: string
  chatId: string
}

const PREFIX = 'agent_channel.session:'
const { key, value, updatedAt } = appStateTable
const isLink = and(gte(key, PREFIX), lt(key, `${PREFIX}~`))
const isLinked = sql`${PREFIX} || ${agentSessionTable.id} = ${key}`

/**
 * Which session belongs to which chat. The table of channels has room for one session alone, and strangers must not hear
 * what was said in another chat.
 */
export const findChatOfSession = (db: DbOrTx, sessionId: string): ChannelChat | undefined =>
  db
    .select({ value })
    .from(appStateTable)
    .where(eq(key, PREFIX + sessionId))
    .get()?.value as ChannelChat | undefined

export function findSessionOfChat(db: DbOrTx, { channelId, chatId }: ChannelChat): string | undefined {
  const link = db
    .select({ sessionId: agentSessionTable.id })
    .from(appStateTable)
    .innerJoin(agentSessionTable, isLinked)
    .where(
      and(isLink, sql`${value} ->> '$.channelId' = ${channelId}`, sql`${value} ->> '$.chatId' = ${chatId}`),
    )
    .orderBy(desc(updatedAt), desc(sql`${appStateTable}.rowid`))
    .get()
  return link?.sessionId
}

export function linkSessionTx(tx: Tx, sessionId: string, chat: ChannelChat): void {
  const session = tx.select().from(agentSessionTable).where(isLinked)
  tx.delete(appStateTable)
    .where(and(isLink, notExists(session)))
    .run()
  tx.insert(appStateTable)
    .values({ key: PREFIX + sessionId, value: { ...chat }, description: 'A session that answers a chat' })
    .onConflictDoUpdate({ target: key, set: { value: { ...chat }, updatedAt: Date.now() } })
    .run()
}
