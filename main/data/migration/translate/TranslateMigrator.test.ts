import { makeTables } from '@tests/support/oldProfile/tables'
import { expect, it } from 'vitest'

import { TranslateHistoryService } from '../../translate/TranslateHistoryService'
import { TranslateLanguageService } from '../../translate/TranslateLanguageService'
import { testMigration } from '../testMigration'
import { TranslateMigrator } from './TranslateMigrator'

it('keeps the languages of people and of their translations, and no language that nobody knows', async () => {
  const migration = testMigration()
  const { skipped } = await migration.run(new TranslateMigrator(), {
    dexieExport: Object.fromEntries(makeTables('small')),
  })
  expect(skipped).toEqual(['invalid_language: Nonsense', 'without_text: '])
  expect(new TranslateLanguageService(migration.database).list()).toMatchObject([
    { langCode: 'sv-se', value: 'Swedish', emoji: '🇸🇪' },
  ])
  const { items } = new TranslateHistoryService(migration.database).list({ limit: 10 })
  expect(items).toMatchObject([
    { sourceText: 'bed', sourceLanguage: null, targetLanguage: 'de-de', star: false },
    {
      sourceText: 'night train',
      sourceLanguage: 'en-us',
      targetLanguage: 'sv-se',
      star: true,
      createdAt: '2025-06-01T12:00:00.000Z',
      updatedAt: '2025-06-01T12:00:00.000Z',
    },
  ])
})
