import { DataApiErrorFactory } from '@shared/data/api/errors'
import { parsePersistedLangCode } from '@shared/data/preference'
import type {
  CreateTranslateLanguage,
  TranslateLanguage,
  UpdateTranslateLanguage,
} from '@shared/data/translate'
import { eq, sql } from 'drizzle-orm'

import { loggerService } from '../../core/logger'
import { notifyDataApiDataChange } from '../api/dataChange'
import { defaultHandlersFor, withSqliteErrors } from '../db/constraints'
import { applicationDatabase, type DataSource } from '../db/dataSource'
import type { DbOrTx } from '../db/DbService'
import { changesOf, timesOf } from '../db/rows'
import { translateLanguageTable } from '../db/schema'
import { registerDataService } from '../registry'

const logger = loggerService.withContext('DataApi:TranslateLanguageService')

/** The languages that texts are translated into: the built-in ones, then those that the user added. */
export class TranslateLanguageService {
  constructor(private readonly database: DataSource = applicationDatabase) {}

  list(): TranslateLanguage[] {
    return this.database
      .getDb()
      .select()
      .from(translateLanguageTable)
      .orderBy(translateLanguageTable.createdAt, sql`rowid`)
      .all()
      .map(rowToTranslateLanguage)
  }

  getByLangCode(langCode: string): TranslateLanguage {
    return rowToTranslateLanguage(getRow(this.database.getDb(), langCode))
  }

  create({ value, emoji, ...input }: CreateTranslateLanguage): TranslateLanguage {
    const langCode = parsePersistedLangCode(input.langCode.toLowerCase())
    const row = withSqliteErrors(
      () =>
        this.database
          .getDb()
          .insert(translateLanguageTable)
          .values({ langCode, value, emoji })
          .returning()
          .get(),
      defaultHandlersFor('TranslateLanguage', langCode),
    )
    logger.info('Created translate language', { langCode })
    announce('membership')
    return rowToTranslateLanguage(row)
  }

  update(langCode: string, { value, emoji }: UpdateTranslateLanguage): TranslateLanguage {
    const { row, changes } = this.database.withWriteTx((tx) => {
      const current = getRow(tx, langCode)
      const changed = changesOf(current, { value, emoji })
      if (changed) tx.update(translateLanguageTable).set(changed).where(hasCode(langCode)).run()
      return { row: getRow(tx, langCode), changes: changed }
    })
    if (changes) {
      logger.info('Updated translate language', { langCode, changes: Object.keys(changes) })
      announce('projection')
    }
    return rowToTranslateLanguage(row)
  }

  delete(langCode: string): void {
    const { changes } = this.database.getDb().delete(translateLanguageTable).where(hasCode(langCode)).run()
    if (changes === 0) throw DataApiErrorFactory.notFound('TranslateLanguage', langCode)
    logger.info('Deleted translate language', { langCode })
    announce('membership')
  }
}

export const translateLanguageService = new TranslateLanguageService()
registerDataService('TranslateLanguageService', translateLanguageService)

type TranslateLanguageRow = typeof translateLanguageTable.$inferSelect

const hasCode = (langCode: string) => eq(translateLanguageTable.langCode, langCode)

function getRow(db: DbOrTx, langCode: string): TranslateLanguageRow {
  const row = db.select().from(translateLanguageTable).where(hasCode(langCode)).get()
  if (!row) throw DataApiErrorFactory.notFound('TranslateLanguage', langCode)
  return row
}

function rowToTranslateLanguage(row: TranslateLanguageRow): TranslateLanguage {
  const { langCode, value, emoji } = row
  return { langCode, value, emoji, ...timesOf(row) }
}

const announce = (kind: 'membership' | 'projection') =>
  notifyDataApiDataChange([{ endpoint: '/translate/languages', kind }])
