import { mkdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'

import type { Page } from 'playwright-core'
import { expect, it, onTestFinished, vi } from 'vitest'

import type { AbsoluteFilePath } from '@shared/data/file'
import type { KnowledgeItem } from '@shared/data/knowledge'

import { startModelServer } from '../../modelServer'
import { addProvider } from '../../support/addProvider'
import { askRoute } from '../../support/askRoute'
import { PATIENCE_MS } from '../../support/patienceMs'
import { startApp } from '../../support/startApp'

async function listItems(page: Page, baseId: string): Promise<KnowledgeItem[]> {
  const path = `/knowledge-bases/${baseId}/items`
  const request = { id: crypto.randomUUID(), method: 'GET', path, params: { limit: 100 } }
  const { data } = await page.evaluate((given) => window.api.dataApi.request(given as never), request)
  return (data as { items: KnowledgeItem[] }).items
}

/** Texts that go to the model in one request, and the items that are at work at the same time. */
const BATCH = 32
const BATCHES_AT_ONCE = 5

it('goes on after the program was killed in the middle of its work', async () => {
  await using server = await startModelServer()
  const app = await startApp()
  onTestFinished(() => app.stop())
  const documents = path.join(app.folder, 'documents')
  mkdirSync(documents)
  for (let at = 0; at < 40; at += 1) {
    writeFileSync(path.join(documents, `${at}.md`), `Document ${at}\n\n`.repeat(400))
  }
  await addProvider(app.page, server.url, ['text-embedding-3-small'])
  const base = { name: 'Mine', embeddingModelId: 'mine::text-embedding-3-small', dimensions: 64 }
  const { id: baseId } = await askRoute(app.page, 'knowledge.create_base', { base })
  const source = documents as AbsoluteFilePath
  await askRoute(app.page, 'knowledge.add_items', {
    baseId,
    items: [{ type: 'directory', data: { source } }],
  })
  await vi.waitFor(() => expect(server.requests.length).toBeGreaterThan(3), PATIENCE_MS)
  await app.kill()

  const again = await startApp({ folder: app.folder })
  onTestFinished(() => again.stop())
  const { page } = again
  const items = await vi.waitFor(async () => {
    const all = await listItems(page, baseId)
    expect(all.filter(({ status }) => status !== 'completed' && status !== 'failed')).toEqual([])
    return all
  }, PATIENCE_MS)
  const interrupted = items.filter(({ status }) => status === 'failed')
  expect(interrupted.length).toBeGreaterThan(1)
  expect(interrupted.some(({ error }) => error?.includes('interrupted'))).toBe(true)

  const root = items.find(({ type }) => type === 'directory')!
  await askRoute(page, 'knowledge.reindex_items', { baseId, itemIds: [root.id] })
  await vi.waitFor(
    async () => {
      const statuses = (await listItems(page, baseId)).map(({ status }) => status)
      expect(new Set(statuses)).toEqual(new Set(['completed']))
    },
    { timeout: PATIENCE_MS, interval: 200 },
  )
  const { results } = await askRoute(page, 'knowledge.search', { baseId, query: 'document 39' })
  expect(results[0]!.conceptId).toBe('documents/39.md')
  // What was under way when the program ended may have been paid for in vain, and no more.
  const embedded = server.requests.flatMap(({ body }) => (body as { input?: string[] }).input ?? [])
  expect(embedded.length - new Set(embedded).size).toBeLessThanOrEqual(BATCHES_AT_ONCE * BATCH)
})
