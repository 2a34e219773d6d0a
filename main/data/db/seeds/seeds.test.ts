import type { Assistant } from '@shared/data/assistant'
import type { MiniApp } from '@shared/data/miniApp'
import type { Model } from '@shared/data/model'
import { PRESETS_MINI_APPS } from '@shared/data/presets/miniApps'
import type { Provider } from '@shared/data/provider'
import type { Topic } from '@shared/data/topic'
import type { TranslateLanguage } from '@shared/data/translate'
import { app as runtime } from '@runtime'
import { testApi, type TestApi } from '@tests/support/testApi'
import { eq } from 'drizzle-orm'
import { afterEach, describe, expect, it, vi } from 'vitest'

import { application } from '../../../core/application'
import { readPreference, writePreference } from '../preferences'
import { agentTable, appStateTable, mcpServerTable, miniAppTable, noteTable } from '../schema'
import { testDatabase } from '../testDatabase'
import { MiniAppSeeder } from './lists'

afterEach(() => void vi.restoreAllMocks())

const dbOf = (api: TestApi) => api.app.get('DbService').getDb()
/** As on the first start of another build, or from another place. */
const forgetLastPass = (api: TestApi) =>
  dbOf(api).delete(appStateTable).where(eq(appStateTable.key, 'seed_soil')).run()

describe('a fresh profile', () => {
  it('lets a new user begin at once', async () => {
    const api = await testApi({ seeded: true })
    const { items: assistants }: { items: Assistant[] } = await api.get('/assistants')
    expect(assistants).toMatchObject([{ name: 'Vorelith Assistant', modelId: null }])
    const { items: topics }: { items: Topic[] } = await api.get('/topics')
    expect(topics).toMatchObject([{ name: '', assistantId: assistants[0]!.id, activeNodeId: null }])
    const message = { role: 'user', data: { parts: [{ type: 'text', text: 'Hello' }] } }
    await api.post(`/topics/${topics[0]!.id}/messages`, { body: message })

    const providers: Provider[] = await api.get('/providers')
    expect(providers[0]).toMatchObject({ id: 'zentriin', name: 'QuorAI', isEnabled: true })
    expect(providers.filter((provider) => !provider.isEnabled).length).toBeGreaterThan(55)
    const models: Model[] = await api.get('/models', { query: { enabled: true } })
    expect(models.map((model) => model.id)).toContain('local-embedding::qwen3-embedding-0.6b')
    expect(providers.at(-1)).toMatchObject({ id: 'local-embedding', isEnabled: true })
    // The registry tells what each of them can do.
    const quorModels = models.filter((model) => model.providerId === 'zentriin')
    expect(quorModels).toHaveLength(8)
    expect(quorModels.filter((model) => model.capabilities.length === 0)).toEqual([])

    const languages: TranslateLanguage[] = await api.get('/translate/languages')
    expect(languages.map((language) => language.langCode).slice(0, 3)).toEqual(['zh-cn', 'zh-tw', 'en-us'])
    const miniApps: MiniApp[] = await api.get('/mini-apps')
    expect(miniApps.map((miniApp) => miniApp.appId)).toEqual(PRESETS_MINI_APPS.map((preset) => preset.id))
  })

  it('speaks Chinese to a Chinese system', async () => {
    vi.spyOn(runtime, 'getLocale').mockReturnValue('zh-Hans-CN')
    const api = await testApi({ seeded: true })
    expect(await api.get('/assistants')).toMatchObject({ items: [{ name: 'Vorelith 助手' }] })
  })

  it('translates into the language of the system, also where the program speaks English for want of it', async () => {
    vi.spyOn(runtime, 'getLocale').mockReturnValue('tr-TR')
    const api = await testApi({ seeded: true })
    expect(readPreference(dbOf(api), 'feature.translate.page.target_language')).toBe('tr-tr')
  })

  it('is written once: later starts write nothing and bring back nothing that was deleted', async () => {
    const api = await testApi({ seeded: true })
    const { items }: { items: Assistant[] } = await api.get('/assistants')
    await api.delete(`/assistants/${items[0]!.id}`, { query: { deleteTopics: true } })
    dbOf(api).delete(agentTable).run()
    const { $client: before } = dbOf(api)
    const content = before.serialize()
    await api.app.restart()
    expect(dbOf(api).$client.serialize().equals(content)).toBe(true)

    // Another version of the application, with other seeds.
    dbOf(api)
      .update(appStateTable)
      .set({ value: { version: 'old' } })
      .where(eq(appStateTable.key, 'seed:zentriAssistant'))
      .run()
    forgetLastPass(api)
    await api.app.restart()
    expect(await api.get('/assistants')).toMatchObject({ total: 0 })
    expect(dbOf(api).select().from(agentTable).all()).toEqual([])
  })
})

it.each([
  ['has moved', '/before/Data', '/before/Data/Mcp/server-a'],
  ['came from Windows', 'C:\\Before\\Data', 'C:\\Before\\Data\\Mcp\\server-a'],
])('finds notes and packages again when the data folder %s', async (_, before, dxtPath) => {
  const api = await testApi({ seeded: true })
  const db = dbOf(api)
  const notes = `${before.replaceAll('\\', '/')}/Notes`
  const elsewhere = { rootPath: '/before/Database', path: '/before/Database/a.md', isStarred: true }
  db.insert(noteTable)
    .values([{ rootPath: notes, path: `${notes}/Ä/b.md`, isStarred: true }, elsewhere])
    .run()
  db.insert(mcpServerTable).values({ name: 'a', dxtPath }).run()
  writePreference(db, 'feature.notes.path', notes)
  const journal = eq(appStateTable.key, 'seed:dataFolder')
  db.update(appStateTable)
    .set({ value: { version: before } })
    .where(journal)
    .run()
  forgetLastPass(api)
  await api.app.restart()

  const rootPath = application.getPath('feature.notes.data').replaceAll('\\', '/')
  expect(await api.get('/notes', { query: { rootPath } })).toMatchObject([
    { path: `${rootPath}/Ä/b.md`, isStarred: true },
  ])
  expect(await api.get('/notes', { query: { rootPath: elsewhere.rootPath } })).toMatchObject([elsewhere])
  expect(dbOf(api).select().from(mcpServerTable).get()).toMatchObject({
    dxtPath: application.getPath('feature.mcp', 'server-a'),
    logoUrl: null,
  })
  expect(readPreference(dbOf(api), 'feature.notes.path')).toBe(rootPath)
})

it('places new mini apps around those of the user and refreshes the others', () => {
  const db = testDatabase()
  const preset = (id: string, more = {}) => ({ id, name: id, url: `https://${id}.example/`, ...more })
  new MiniAppSeeder([preset('a'), preset('b')]).run(db)
  const change = (appId: string, values: Partial<typeof miniAppTable.$inferInsert>) =>
    db.update(miniAppTable).set(values).where(eq(miniAppTable.appId, appId)).run()
  change('b', { status: 'disabled' })
  db.insert(miniAppTable)
    .values({ appId: 'mine', name: 'My own', url: 'https://me.example/', orderKey: 'a5' })
    .run()

  const own = [preset('ours', { isOwn: true }), preset('ours too', { isOwn: true })]
  new MiniAppSeeder([preset('b', { name: 'B' }), preset('new'), preset('mine'), ...own]).run(db)
  const rows = db.select().from(miniAppTable).orderBy(miniAppTable.orderKey).all()
  const shown = rows.filter((row) => row.status === 'enabled')
  expect(shown.map((row) => row.name)).toEqual(['ours', 'ours too', 'a', 'My own', 'new'])
  expect(rows.find((row) => row.appId === 'b')).toMatchObject({ name: 'B', status: 'disabled' })
})
