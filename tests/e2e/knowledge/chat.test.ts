import { mkdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'

import { expect, it } from 'vitest'

import { startModelServer } from '@tests/modelServer'
import { startApp } from '@tests/support/startApp'

import { answers, composer, connectService, takeModels, untilAnswered } from '../conversation/page'

it('answers from the files of a dropped folder, and opens the one that it cites', async () => {
  await using server = await startModelServer({
    reply: ({ call }) => {
      if (call?.isToolAnswer) return { text: `A new roof [cite:${/"id":"([^"]+)/.exec(call.prompt)?.[1]}].` }
      return call?.tools?.includes('kb_search')
        ? { toolCalls: [{ name: 'kb_search', input: { query: 'lighthouse', baseIds: [] } }] }
        : { text: 'A title' }
    },
  })
  await using app = await startApp()
  const { page } = app
  const folder = path.join(app.folder, 'letters')
  mkdirSync(folder)
  writeFileSync(path.join(folder, 'council.md'), 'The lighthouse needs a new roof.')
  writeFileSync(path.join(folder, 'garden.md'), 'Tomatoes like the sun.')
  await connectService(page, server)
  await takeModels(page)

  await page.getByRole('button', { name: 'Knowledge bases' }).click()
  await page.getByRole('button', { name: 'New knowledge base' }).click()
  await page.getByLabel('Name').fill('Village')
  await page.keyboard.press('Enter')
  await page.getByText('This knowledge base is empty').waitFor()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  const devTools = await page.context().newCDPSession(page)
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    const data = { items: [], files: [folder], dragOperationsMask: 1 }
    await devTools.send('Input.dispatchDragEvent', { type, x: 600, y: 300, data })
  }
  await page.locator('[data-item]', { hasText: 'Ready' }).waitFor()
  // The service has a model for it, so a question is found by its meaning.
  expect(server.requests.map((request) => request.path)).toContain('/v1/embeddings')

  await page.getByRole('tab', { name: 'New chat' }).click()
  await composer(page).pressSequentially('/knowledge')
  await page.getByRole('option', { name: 'Knowledge bases' }).click()
  await page.getByRole('option', { name: 'Village' }).click()
  await page.keyboard.press('Escape')
  await composer(page).pressSequentially('What does the lighthouse need?')
  await page.keyboard.press('Enter')
  await answers(page).getByText('A new roof').waitFor()
  await untilAnswered(page)
  // A question that goes on names no base, and is about the same documents.
  await composer(page).pressSequentially('And what does it cost?')
  await page.keyboard.press('Enter')
  await expect.poll(() => answers(page).getByText('A new roof').count()).toBe(2)
  await page.getByText('1 source').last().click()
  await page.getByRole('button', { name: 'council.md' }).click()
  await page.getByRole('tab', { name: 'council.md' }).waitFor()
})
