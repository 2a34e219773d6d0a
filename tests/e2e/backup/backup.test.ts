import { mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'

import type { Page } from 'playwright-core'
import { expect, it, onTestFinished, vi } from 'vitest'

import type { AbsoluteFilePath } from '@shared/data/file'

import { startModelServer } from '@tests/modelServer'
import { askDataApi } from '@tests/support/askDataApi'
import { askRoute } from '@tests/support/askRoute'
import { PATIENCE_MS } from '@tests/support/patienceMs'
import { isAlive, lastProcess, type StartedApp, startApp } from '@tests/support/startApp'

import { answers, connectService, say, takeModels, untilAnswered } from '../conversation/page'

const KEY = 'key-of-the-service'

/** Restores into a new profile, and starts the program on what came of it. */
async function restoreElsewhere(archive: string, passphrase?: string): Promise<StartedApp> {
  const app = await startApp()
  onTestFinished(() => app.stop())
  expect(await askRoute(app.page, 'backup.restore', { path: archive })).toEqual({
    needs: 'passphrase',
    wasWrong: false,
  })
  askRoute(app.page, 'backup.continue_restore', { passphrase }).catch(() => {}) // It ends the page.
  await vi.waitFor(() => expect(app.log()).toContain('Terminal restore journal consumed'), PATIENCE_MS)
  const restarted = lastProcess(app)
  process.kill(restarted, 'SIGTERM')
  await vi.waitFor(() => expect(isAlive(restarted)).toBe(false), PATIENCE_MS)
  const restored = await startApp({ folder: app.folder })
  onTestFinished(() => restored.stop())
  return restored
}

it('brings all that was there to another computer, though it was made in the middle of work', async () => {
  await using server = await startModelServer({ keys: [KEY] })
  await using app = await startApp()
  const { page } = app
  await connectService(page, server, KEY)
  await takeModels(page)
  server.reply = 'The lighthouse is red'
  await say(page, 'What colour is the lighthouse?')
  await untilAnswered(page)

  const documents = path.join(app.folder, 'documents')
  mkdirSync(documents)
  for (let at = 0; at < 40; at += 1) {
    writeFileSync(path.join(documents, `${at}.md`), `Document ${at}\n\n`.repeat(400))
  }
  const providers = await askDataApi<{ id: string; name: string }[]>(page, 'GET', '/providers')
  const providerId = providers.find(({ name }) => name === 'Mine')!.id
  const { promise: isBackedUp, resolve: goOn } = Promise.withResolvers<void>()
  let embedded = 0
  server.reply = async ({ call }) => {
    if (call) return { text: 'Once upon a time', hold: { after: 3, until: isBackedUp } }
    if ((embedded += 1) > 12) await isBackedUp
    return {}
  }
  const base = { name: 'Mine', embeddingModelId: `${providerId}::text-embedding-3-small`, dimensions: 64 }
  const { id: baseId } = await askRoute(page, 'knowledge.create_base', { base })
  const items = [{ type: 'directory' as const, data: { source: documents as AbsoluteFilePath } }]
  await askRoute(page, 'knowledge.add_items', { baseId, items })
  const listItems = async (of: Page) => {
    const request = {
      id: crypto.randomUUID(),
      method: 'GET',
      path: `/knowledge-bases/${baseId}/items`,
      params: { limit: 100 },
    }
    const { data } = await of.evaluate((given) => window.api.dataApi.request(given as never), request)
    return (data as { items: { id: string; type: string; status: string }[] }).items
  }
  await vi.waitFor(
    async () => expect((await listItems(page)).some(({ status }) => status === 'completed')).toBe(true),
    { timeout: PATIENCE_MS, interval: 100 },
  )
  await say(page, 'Tell me a story')
  await answers(page).getByText('Once upon').waitFor()
  // It is written down a quarter of a second later.
  const underWay = path.join(app.userData, 'Data/zentri-studio.sqlite-answers')
  await expect.poll(() => readdirSync(underWay)).toHaveLength(1)

  await askRoute(page, 'backup.set_passphrase', { passphrase: 'open sesame' })
  const folder = path.join(app.folder, 'backups')
  mkdirSync(folder)
  const { path: archive } = await askRoute(page, 'backup.create_in_folder', { folder, skipFiles: false })
  expect((await listItems(page)).some(({ status }) => status !== 'completed')).toBe(true)
  goOn()
  await untilAnswered(page)

  server.reply = 'Good to see you again'
  for (const passphrase of ['open sesame', undefined]) {
    const restored = await restoreElsewhere(archive, passphrase)
    await answers(restored.page).getByText('The lighthouse is red').waitFor()
    await answers(restored.page).getByText('Once upon').waitFor()
    if (!passphrase) {
      await askDataApi(restored.page, 'POST', `/providers/${providerId}/api-keys`, { key: KEY })
    }
    await say(restored.page, 'Hello')
    await answers(restored.page).getByText('Good to see you again').waitFor()
    const found = await askRoute(restored.page, 'knowledge.search', { baseId, query: 'document' })
    expect(found.results.length).toBeGreaterThan(0)
  }
})
