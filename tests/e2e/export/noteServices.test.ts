import http from 'node:http'
import type { AddressInfo } from 'node:net'

import { expect, it } from 'vitest'
import { mkdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'

import { startModelServer } from '@tests/modelServer'
import { startApp } from '@tests/support/startApp'

import { answers, connectService, say, takeModels, untilAnswered } from '../conversation/page'

it('takes a conversation to other programs, and shows a refusal as one', async () => {
  await using models = await startModelServer()
  const taken: { title: string; body: string }[] = []
  let isRefusing = true
  const joplin = http.createServer(async (request, response) => {
    if (!isRefusing) taken.push(JSON.parse(Buffer.concat(await request.toArray()).toString()))
    response.writeHead(isRefusing ? 403 : 200).end('{}')
  })
  await new Promise<void>((resolve) => joplin.listen(0, '127.0.0.1', resolve))
  await using app = await startApp()
  const { page, folder } = app
  const vault = path.join(folder, 'My vault')
  mkdirSync(path.join(vault, 'Inbox'), { recursive: true })
  mkdirSync(path.join(folder, '.config/obsidian'), { recursive: true })
  writeFileSync(
    path.join(folder, '.config/obsidian/obsidian.json'),
    JSON.stringify({ vaults: { one: { path: vault } } }),
  )
  await connectService(page, models)
  await takeModels(page)
  await say(page, 'hi')
  await answers(page).getByText('You said: hi').waitFor()
  await untilAnswered(page)
  await page.evaluate(
    async (port) => {
      await window.api.preference.set('data.integration.joplin.url', `http://127.0.0.1:${port}`)
      await window.api.preference.set('data.integration.joplin.token', 'secret')
    },
    (joplin.address() as AddressInfo).port,
  )

  const exportTo = async (name: string) => {
    await page.locator('[data-topic][aria-current=page]').click({ button: 'right' })
    await page.getByRole('menuitem', { name: 'Export', exact: true }).click()
    await page.getByRole('menuitem', { name }).click()
  }
  await exportTo('Export to Joplin')
  await page.getByText('The export to Joplin failed').waitFor()
  isRefusing = false
  await exportTo('Export to Joplin')
  await page.getByText('Exported to Joplin').waitFor()
  expect(taken).toEqual([expect.objectContaining({ body: expect.stringContaining('You said: hi') })])

  await exportTo('Export to Obsidian')
  const dialog = page.getByRole('dialog')
  await dialog.getByLabel('Title').fill('Plan: step 1')
  await dialog.getByLabel('Folder').click()
  await page.getByRole('treeitem', { name: 'Inbox' }).click()
  await dialog.getByRole('button', { name: 'Export' }).click()
  await expect
    .poll(app.openedOutside)
    .toEqual(['obsidian://new?file=Inbox%2FPlan%20step%201.md&vault=My%20vault&clipboard&overwrite=true'])
  joplin.close()
})
