import { setTimeout as sleep } from 'node:timers/promises'

import { expect, it, vi } from 'vitest'

import type { Message } from '@shared/data/message'
import type { Topic } from '@shared/data/topic'
import type { StreamAcknowledgement } from '@shared/ipc/aiStream'
import { startModelServer } from '@tests/modelServer'
import { addProvider } from '@tests/support/addProvider'
import { askDataApi } from '@tests/support/askDataApi'
import { startApp } from '@tests/support/startApp'

it('keeps what was said when the program dies in the middle of an answer', async () => {
  const neverEnds = { after: 100, until: new Promise<void>(() => {}) }
  await using server = await startModelServer({
    reply: { text: 'word '.repeat(1000), pace: 20, hold: neverEnds },
  })
  await using app = await startApp()
  await addProvider(app.page, server.url)
  const { id: topicId } = await askDataApi<Topic>(app.page, 'POST', '/topics', {})
  const request = {
    topicId,
    trigger: 'submit-message',
    mentionedModelIds: ['mine::gpt-4o'],
    userMessageParts: [{ type: 'text', text: 'Talk!' }],
  }
  const reply = await app.page.evaluate((given) => {
    window.api.ipcApi.on('ai.stream.chunk', ({ seq }) => (document.title = `${seq} pieces`))
    return window.api.ipcApi.request('ai.stream.open', given)
  }, request)
  expect(reply).toMatchObject({ ok: true, data: { mode: 'started' } })
  const { data } = reply as { data: StreamAcknowledgement & { mode: 'started' } }
  const readAnswer = (from: typeof app) =>
    askDataApi<Message>(from.page, 'GET', `/messages/${data.placeholderIds![0]}`)
  await vi.waitFor(async () => expect(await app.page.title()).toMatch(/^1\d{2} pieces$/))
  // So much may be lost, and no more.
  await sleep(1000)
  await app.kill()

  await using next = await startApp({ folder: app.folder })
  expect(await readAnswer(next)).toMatchObject({
    status: 'error',
    data: { parts: [{}, { text: 'word '.repeat(100) }] },
  })
})
