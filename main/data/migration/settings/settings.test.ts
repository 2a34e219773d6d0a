import { type TestApp, testApp } from '@tests/support/testApp'
import { SECRET } from '@tests/support/oldProfile/ids'
import { makeWindowState } from '@tests/support/oldProfile/windowState'
import { afterEach, beforeEach, expect, it } from 'vitest'

import { openPreference, readPreferences } from '../../db/preferences'
import { fileEntryTable, preferenceTable } from '../../db/schema'
import { NoteService } from '../../note/NoteService'
import { ProviderModelMigrator } from '../providers/ProviderModelMigrator'
import { testMigration } from '../testMigration'
import { NoteMigrator } from './NoteMigrator'
import { PreferencesMigrator } from './PreferencesMigrator'

let app: TestApp<{}>
beforeEach(async () => void (app = await testApp({ services: {} })))
afterEach(() => app.stop())

async function migrateSettings(state: Record<string, unknown>, settings: Record<string, unknown> = {}) {
  const migration = testMigration()
  const old = {
    reduxState: state,
    dexieExport: { settings: Object.entries(settings).map(([id, value]) => ({ id, value })) },
  }
  await migration.run(new ProviderModelMigrator(), old)
  const { warned } = await migration.run(new PreferencesMigrator(), old)
  const stored = [...readPreferences(migration.db)].map(([key, value]) => [key, openPreference(key, value)])
  return { migration, old, warned, settings: Object.fromEntries(stored) as Record<string, unknown> }
}

it('takes over the settings of an old profile, with its keys sealed', async () => {
  const { migration, settings, warned, old } = await migrateSettings(makeWindowState('small'))
  expect(settings).toMatchObject({
    'app.language': 'de-DE',
    'ui.theme_mode': 'dark',
    'app.zoom_factor': 1.1,
    'feature.notes.path': '/home/me/notes/',
    'chat.default_model_id': 'zhipu::glm-4',
    'feature.openclaw.gateway_port': 18790,
    'shortcut.topic.create': { binding: ['CommandOrControl', 'K'], enabled: true },
    'chat.web_search.default_search_keywords_provider': 'tavily',
    'chat.web_search.compression.method': 'cutoff',
    'chat.web_search.provider_overrides': {
      tavily: { apiKeys: [`${SECRET}-tavily`] },
      searxng: {
        capabilities: { searchKeywords: { apiHost: 'http://localhost:8888' } },
        basicAuthUsername: 'me',
        basicAuthPassword: SECRET,
      },
    },
    'feature.file_processing.overrides': {
      mineru: { apiKeys: [`${SECRET}-mineru`] },
      tesseract: { options: { langs: ['eng', 'deu'] } },
    },
  })
  // Its provider is gone, and a model that can't answer is worse than the default.
  expect(settings).not.toHaveProperty(['topic.naming.model_id'])
  expect(warned).toEqual([])
  expect(settings['app.user.avatar']).toContain(migration.db.select().from(fileEntryTable).get()!.id)
  expect(JSON.stringify(migration.db.select().from(preferenceTable).all())).not.toContain(SECRET)

  await migration.run(new NoteMigrator(), old)
  const notes = new NoteService(migration.database).list('/home/me/notes')
  expect(notes.map(({ isStarred, isExpanded }) => [isStarred, isExpanded])).toEqual([
    [true, false],
    [false, true],
  ])
})

it('writes nothing for what can not be read', async () => {
  const { settings, warned } = await migrateSettings(
    {
      settings: {
        theme: 'pink',
        shortcuts: [
          { key: 'fly_away', shortcut: ['A'] },
          { key: 'new_topic', shortcut: 7 },
        ],
        webSearchProviders: [{ id: 'nobody', apiKey: 'x' }, 7],
        avatar: 'data:image/png;base64,AAAA',
      },
    },
    {
      'translate:bidirectional:pair': ['en-us', 'de-de'],
      'translate:source:language': 'auto',
      'translate:target': '!',
    },
  )
  expect(warned).toEqual(['unknown_shortcut: fly_away'])
  expect(settings).toEqual({
    'app.user.avatar': '',
    'feature.translate.page.bidirectional_pair': ['en-us', 'de-de'],
    'feature.translate.action.preferred_lang': 'en-us',
    'feature.translate.action.alter_lang': 'de-de',
    'feature.translate.page.source_language': 'auto',
  })
})
