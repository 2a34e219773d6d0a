import type { SessionMessageHit } from '@shared/data/search'
import { and, desc, eq, isNull, ne } from 'drizzle-orm'

import { timestampToISO } from '../db/rows'
import { agentSessionMessageTable, agentSessionTable, agentTable } from '../db/schema'
import type { MessageSource, SearchedMessage } from './searchWithCursor'

interface Row extends SearchedMessage {
  role: typeof agentSessionMessageTable.$inferSelect.role
  sessionId: string
  sessionName: string
  agentId: string | null
  agentName: string | null
}

/** The messages of agent sessions, or of a single one. */
export const sessionMessages = (sessionId?: string): MessageSource<Row, SessionMessageHit> => ({
  table: agentSessionMessageTable,
  scope: sessionId === undefined ? undefined : eq(agentSessionMessageTable.sessionId, sessionId),
  prepare: (db, condition) =>
    db
      .select({
        id: agentSessionMessageTable.id,
        role: agentSessionMessageTable.role,
        createdAt: agentSessionMessageTable.createdAt,
        searchableText: agentSessionMessageTable.searchableText,
        sessionId: agentSessionMessageTable.sessionId,
        sessionName: agentSessionTable.name,
        agentId: agentTable.id,
        agentName: agentTable.name,
      })
      .from(agentSessionMessageTable)
      .innerJoin(agentSessionTable, eq(agentSessionTable.id, agentSessionMessageTable.sessionId))
      .leftJoin(agentTable, and(eq(agentTable.id, agentSessionTable.agentId), isNull(agentTable.deletedAt)))
      .where(and(condition, ne(agentSessionMessageTable.searchableText, '')))
      .orderBy(desc(agentSessionMessageTable.createdAt), desc(agentSessionMessageTable.id))
      .prepare(),
  toHit: ({ id, role, createdAt, sessionId: ofSession, sessionName, agentId, agentName }, snippet) => ({
    sourceType: 'session',
    messageId: id,
    sessionId: ofSession,
    sessionName,
    ...(agentId !== null && { agentId, agentName: agentName ?? '' }),
    role,
    snippet,
    createdAt: timestampToISO(createdAt),
  }),
})
