import type { MiniApp } from '@shared/data/miniApp'
import { type TestApi, testApi } from '@tests/support/testApi'
import { beforeEach, expect, it } from 'vitest'

import { fileEntryTable, miniAppLogoFileRefTable } from '../db/schema'
import { MiniAppSeeder } from '../db/seeds/lists'

let api: TestApi
beforeEach(async () => {
  api = await testApi()
  const preset = (id: string) => ({ id, name: id, url: `https://${id}.example/`, logo: id })
  new MiniAppSeeder([
    { ...preset('a'), supportedRegions: ['CN'] },
    preset('b'),
    preset('c'),
    preset('d'),
  ]).run(dbOf())
})
const dbOf = () => api.app.get('DbService').getDb()

const ids = async (query = {}): Promise<string[]> => {
  const miniApps: MiniApp[] = await api.get('/mini-apps', { query })
  return miniApps.map((miniApp) => miniApp.appId)
}
const setStatus = (id: string, status: string) => api.patch(`/mini-apps/${id}`, { body: { status } })
const mine = { appId: 'mine', name: 'Mine', url: 'https://me.example/' }

it('keep their place when they are pinned and go to the end when they are hidden or shown', async () => {
  await setStatus('c', 'pinned')
  expect(await ids()).toEqual(['c', 'a', 'b', 'd'])
  await setStatus('c', 'enabled')
  expect(await ids()).toEqual(['a', 'b', 'c', 'd'])
  await setStatus('a', 'disabled')
  await setStatus('d', 'disabled')
  expect(await ids({ status: 'disabled' })).toEqual(['a', 'd'])
  await setStatus('a', 'enabled')
  expect(await ids()).toEqual(['b', 'c', 'a', 'd'])
})

it('move within the shown or the hidden ones, never from one to the other', async () => {
  await setStatus('c', 'pinned')
  await setStatus('d', 'disabled')
  const move = (...moves: object[]) => api.patch('/mini-apps/order:batch', { body: { moves } })
  const toFirst = (id: string) => ({ id, anchor: { position: 'first' } })
  await expect(move(toFirst('b'), toFirst('d'))).rejects.toMatchObject({
    code: 'VALIDATION_ERROR',
    message: 'MiniApp reorder batch cannot span visible and hidden lists',
  })
  for (const stray of ['d', 'nobody']) {
    await expect(move({ id: 'b', anchor: { after: stray } })).rejects.toMatchObject({
      details: { resource: 'MiniApp', id: stray },
    })
  }
  await move(toFirst('b'), toFirst('c'))
  expect(await ids()).toEqual(['c', 'b', 'a', 'd'])
  await setStatus('c', 'enabled')
  expect(await ids()).toEqual(['c', 'b', 'a', 'd'])
})

it('that are shipped can only be hidden', async () => {
  expect(await api.get('/mini-apps/a')).toMatchObject({ logo: 'a', supportedRegions: ['CN'], bordered: true })
  await expect(api.patch('/mini-apps/a', { body: { name: 'x' } })).rejects.toMatchObject({
    details: { reason: 'preset-derived miniapp user-facing fields cannot be edited' },
  })
  await expect(api.delete('/mini-apps/a')).rejects.toMatchObject({ code: 'INVALID_OPERATION' })
  await expect(api.post('/mini-apps', { body: { ...mine, appId: 'openai' } })).rejects.toMatchObject({
    code: 'CONFLICT',
  })
})

it('of the user have a built-in logo or one of their own', async () => {
  const created: MiniApp = await api.post('/mini-apps', {
    body: { ...mine, logo: { kind: 'key', key: 'application' } },
  })
  expect(created).toMatchObject({ logo: 'application', presetMiniAppId: null })
  expect(created).not.toHaveProperty('bordered')
  await expect(api.post('/mini-apps', { body: mine })).rejects.toMatchObject({ code: 'CONFLICT' })
  await expect(api.patch('/mini-apps/mine', { body: { url: 'javascript:alert(1)' } })).rejects.toMatchObject({
    code: 'VALIDATION_ERROR',
  })
  await expect(api.patch('/mini-apps/mine', { body: {} })).rejects.toMatchObject({
    message: 'No applicable fields to update',
  })

  dbOf().insert(fileEntryTable).values({ id: 'f', origin: 'internal', name: 'logo', size: 1 }).run()
  const changed: MiniApp = await api.patch('/mini-apps/mine', {
    body: { logo: { kind: 'file', fileId: 'f' } },
  })
  expect(changed).not.toHaveProperty('logo')
  const logoFiles = () => dbOf().select().from(miniAppLogoFileRefTable).all()
  expect(logoFiles()).toMatchObject([{ sourceId: 'mine', fileEntryId: 'f' }])
  await api.delete('/mini-apps/mine')
  expect(logoFiles()).toEqual([])
})
