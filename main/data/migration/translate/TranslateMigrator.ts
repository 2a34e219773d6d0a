import { PersistedLangCodeSchema } from '@shared/data/preference'
import { BUILTIN_LANG_CODES } from '@shared/data/translate'
import { cutAtWord } from '@shared/utils/cutAtWord'
import { count } from 'drizzle-orm'

import { translateHistoryTable, translateLanguageTable } from '../../db/schema'
import { isUsableId, readRecords, readText, readTime } from '../legacyValues'
import type { MigrationContext, Migrator } from '../types'
import { LeftOut, writeEach } from '../writeEach'

/** The languages that people have added, and what they have had translated. */
export class TranslateMigrator implements Migrator {
  readonly id = 'translate'
  private languages: unknown[] = []
  private history: unknown[] = []

  async prepare({ old }: MigrationContext): Promise<number> {
    this.languages = await old.dexieExport.readTable('translate_languages')
    this.history = await old.dexieExport.readTable('translate_history')
    return this.languages.length + this.history.length
  }

  async execute(context: MigrationContext): Promise<void> {
    // The built-in ones only come into the table with the first ordinary start.
    const known = new Set<unknown>(BUILTIN_LANG_CODES)
    await writeEach(context, readRecords(context, this.languages), {
      nameOf: (language) => readText(language.value) ?? '',
      write(tx, { langCode, value, emoji }) {
        const code = readCode(langCode)
        if (!code) throw new LeftOut('invalid_language')
        if (known.has(code)) throw new LeftOut('duplicate')
        const row = { langCode: code, value: readText(value) ?? code, emoji: readText(emoji) ?? '' }
        tx.insert(translateLanguageTable).values(row).run()
        known.add(code)
      },
    })
    const keepKnown = (value: unknown) => {
      const code = readCode(value)
      return known.has(code) ? code : null
    }
    await writeEach(context, readRecords(context, this.history), {
      nameOf: ({ sourceText }) => cutAtWord(readText(sourceText) ?? '', 60),
      write(tx, { id, sourceText, targetText, sourceLanguage, targetLanguage, star, createdAt }) {
        if (!readText(sourceText) && !readText(targetText)) throw new LeftOut('without_text')
        const time = readTime(createdAt) ?? Date.now()
        const row = {
          id: isUsableId(id) ? id : undefined,
          sourceText: readText(sourceText) ?? '',
          targetText: readText(targetText) ?? '',
          sourceLanguage: keepKnown(sourceLanguage),
          targetLanguage: keepKnown(targetLanguage),
          star: Boolean(star),
          createdAt: time,
          updatedAt: time,
        }
        tx.insert(translateHistoryTable).values(row).run()
      },
    })
  }

  validate({ database }: MigrationContext): number {
    const countRows = (table: typeof translateHistoryTable | typeof translateLanguageTable) =>
      database.getDb().select({ count: count() }).from(table).get()!.count
    return countRows(translateLanguageTable) + countRows(translateHistoryTable)
  }
}

const readCode = (value: unknown): string | undefined =>
  PersistedLangCodeSchema.safeParse(readText(value)?.trim().toLowerCase()).data
