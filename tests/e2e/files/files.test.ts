import { existsSync, writeFileSync } from 'node:fs'
import path from 'node:path'

import { Document, Packer, Paragraph } from 'docx'
import { expect, it } from 'vitest'

import type { Topic } from '@shared/data/topic'
import { startModelServer } from '@tests/modelServer'
import { addProvider } from '@tests/support/addProvider'
import { askDataApi } from '@tests/support/askDataApi'
import { startApp } from '@tests/support/startApp'

const OFFICE = 'application/vnd.openxmlformats-officedocument.wordprocessingml.document'

it('keeps files for pages, shows them, and hands their words to a model that takes no files', async () => {
  await using server = await startModelServer()
  await using app = await startApp()
  const { page } = app
  const letter = path.join(app.folder, 'Letter 12.05 final.docx')
  const word = new Document({ sections: [{ children: [new Paragraph('The cat is called Mimi.')] }] })
  writeFileSync(letter, await Packer.toBuffer(word))

  const kept = await page.evaluate(async (file) => {
    const source = { source: 'path', path: file as never, cleanupPolicy: 'manual' } as const
    const entry = await window.api.file.createInternalEntry(source)
    const stored = await window.api.file.getPhysicalPath({ id: entry.id })
    const url = new URL(`file://${stored}`).href
    const statusOf = async (address: string) => (await fetch(window.api.file.addressOf(address))).status
    const keys = url.replace(/Files\/[^/]*$/, 'secret-keys.json')
    return { entry, url, statuses: [await statusOf(url), await statusOf(keys)] }
  }, letter)
  expect(kept).toMatchObject({ entry: { name: 'Letter 12.05 final', ext: 'docx' }, statuses: [200, 403] })

  await addProvider(page, server.url)
  const { id: topicId } = await askDataApi<Topic>(page, 'POST', '/topics', {})
  const providerMetadata = { zentri: { fileEntryId: kept.entry.id } }
  const file = { type: 'file', mediaType: OFFICE, url: kept.url, filename: 'Letter.docx', providerMetadata }
  const request = {
    topicId,
    trigger: 'submit-message',
    mentionedModelIds: ['mine::gpt-4o'],
    userMessageParts: [{ type: 'text', text: "What's the name of the cat?" }, file],
  }
  await page.evaluate((given) => window.api.ipcApi.request('ai.stream.open', given), request)
  await expect
    .poll(() => server.requests.map(({ body }) => JSON.stringify(body)).join('\n'))
    .toContain('The cat is called Mimi.')

  // The person's own file was never touched.
  await page.evaluate(
    (ids) => window.api.ipcApi.request('file.batch_permanent_delete', { ids }),
    [kept.entry.id],
  )
  expect([existsSync(letter), existsSync(new URL(kept.url))]).toEqual([true, false])
})
