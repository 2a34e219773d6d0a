import { expect, it, vi } from 'vitest'

import type { Message } from '@shared/data/message'
import type { Topic } from '@shared/data/topic'
import type { StreamAcknowledgement } from '@shared/ipc/aiStream'
import { startModelServer } from '@tests/modelServer'
import { startApp, type StartedApp } from '@tests/support/startApp'

/** Asks the data API as the pages do. */
async function ask<Answer>({ page }: StartedApp, method: string, path: string, body?: unknown) {
  const request = { id: '1', method, path, body }
  const response = await page.evaluate((given) => window.api.dataApi.request(given as never), request)
  if (response.error) throw new Error(response.error.message)
  return response.data as Answer
}

it('keeps what was said when the program dies in the middle of an answer', async () => {
  await using server = await startModelServer({ reply: { text: 'word '.repeat(1000), pace: 20 } })
  await using app = await startApp()
  await ask(app, 'POST', '/providers', {
    providerId: 'mine',
    name: 'Mine',
    defaultChatEndpoint: 'openai-chat-completions',
    endpointConfigs: { 'openai-chat-completions': { baseUrl: server.url } },
    apiKeys: [{ id: 'key', key: 'any', isEnabled: true }],
  })
  await ask(app, 'POST', '/models', [{ providerId: 'mine', modelId: 'gpt-4o' }])
  const { id: topicId } = await ask<Topic>(app, 'POST', '/topics', {})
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
  const readAnswer = (from = app) => ask<Message>(from, 'GET', `/messages/${data.placeholderIds![0]}`)
  const saying = { data: { parts: [{}, { text: expect.stringMatching(/^(word ){50}/) as string }] } }
  await vi.waitFor(async () => expect(await readAnswer()).toMatchObject({ status: 'pending', ...saying }))
  expect(await app.page.title()).toMatch(/^\d{2,} pieces$/)
  await app.kill()

  await using next = await startApp({ folder: app.folder })
  expect(await readAnswer(next)).toMatchObject({ status: 'error', ...saying })
})
