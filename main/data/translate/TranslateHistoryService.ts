import type { CursorPage } from '@shared/data/api/define'
import { DataApiErrorFactory } from '@shared/data/api/errors'
import { parsePersistedLangCode } from '@shared/data/preference'
import type { CreateTranslateHistory, TranslateHistory, UpdateTranslateHistory } from '@shared/data/translate'
import { and, count, eq, or } from 'drizzle-orm'

import { loggerService } from '../../core/logger'
import { notifyDataApiDataChange } from '../api/dataChange'
import { applicationDatabase, containsText, type DataSource } from '../db/dataSource'
import { cutPage, encodeCursor, keysetOrdering, parseCursor, parseNumberKey } from '../db/keysetCursor'
import { timesOf } from '../db/rows'
import { translateHistoryTable } from '../db/schema'
import { registerDataService } from '../registry'

const logger = loggerService.withContext('DataApi:TranslateHistoryService')

interface ListTranslateHistories {
  search?: string
  /** True: only starred ones; false is no filter. */
  star?: boolean
  limit: number
  cursor?: string
}

/** The translations that the user made, newest first. */
export class TranslateHistoryService {
  constructor(private readonly database: DataSource = applicationDatabase) {}

  /** `total` counts all that match, on whatever page. */
  list({ search, star, limit, cursor }: ListTranslateHistories): CursorPage<TranslateHistory> & {
    total: number
  } {
    const db = this.database.getDb()
    const { sourceText, targetText } = translateHistoryTable
    const isWanted = and(
      star ? eq(translateHistoryTable.star, true) : undefined,
      search ? or(containsText(db, sourceText, search), containsText(db, targetText, search)) : undefined,
    )
    const after = parseCursor(cursor, parseNumberKey)
    const rows = db
      .select()
      .from(translateHistoryTable)
      .where(and(isWanted, after ? ordering.where(after) : undefined))
      .orderBy(...ordering.orderBy)
      .limit(limit + 1)
      .all()
    const { page, last } = cutPage(rows, limit)
    return {
      items: page.map(rowToTranslateHistory),
      total: db.select({ total: count() }).from(translateHistoryTable).where(isWanted).get()!.total,
      ...(last && { nextCursor: encodeCursor(last.createdAt, last.id) }),
    }
  }

  create(input: CreateTranslateHistory): TranslateHistory {
    const row = this.database.getDb().insert(translateHistoryTable).values(input).returning().get()
    announce('membership')
    return rowToTranslateHistory(row)
  }

  update(id: string, changes: UpdateTranslateHistory): TranslateHistory {
    const row = this.database
      .getDb()
      .update(translateHistoryTable)
      .set({ ...changes, updatedAt: Date.now() })
      .where(eq(translateHistoryTable.id, id))
      .returning()
      .get()
    if (!row) throw DataApiErrorFactory.notFound('TranslateHistory', id)
    announce('projection')
    return rowToTranslateHistory(row)
  }

  delete(id: string): void {
    const { changes } = this.database
      .getDb()
      .delete(translateHistoryTable)
      .where(eq(translateHistoryTable.id, id))
      .run()
    if (changes === 0) throw DataApiErrorFactory.notFound('TranslateHistory', id)
    announce('membership')
  }

  /** Starred ones too: ask before. */
  clear(): void {
    const { changes } = this.database.getDb().delete(translateHistoryTable).run()
    logger.info('Cleared translate history', { count: changes })
    announce('membership')
  }
}

export const translateHistoryService = new TranslateHistoryService()
registerDataService('TranslateHistoryService', translateHistoryService)

const ordering = keysetOrdering<number>(translateHistoryTable.createdAt, translateHistoryTable.id, {
  major: 'desc',
  tie: 'desc',
})

function rowToTranslateHistory(row: typeof translateHistoryTable.$inferSelect): TranslateHistory {
  const { id, sourceText, targetText, sourceLanguage, targetLanguage, star } = row
  return {
    id,
    sourceText,
    targetText,
    sourceLanguage: sourceLanguage && parsePersistedLangCode(sourceLanguage),
    targetLanguage: targetLanguage && parsePersistedLangCode(targetLanguage),
    star,
    ...timesOf(row),
  }
}

const announce = (kind: 'membership' | 'projection') =>
  notifyDataApiDataChange([{ endpoint: '/translate/histories', kind }])
