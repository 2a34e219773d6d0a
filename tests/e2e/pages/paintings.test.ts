import http from 'node:http'
import type { AddressInfo } from 'node:net'

import type { Painting } from '@shared/data/painting'
import { askDataApi } from '@tests/support/askDataApi'
import { closeServer } from '@tests/support/closeServer'
import { startApp } from '@tests/support/startApp'
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'

const PIXEL =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='

/** Draws when it is told to. */
async function startPainter() {
  const requests: { prompt: string; finish: () => void; isGone: () => boolean }[] = []
  const server = http.createServer(async (request, response) => {
    const body = Buffer.concat(await request.toArray()).toString()
    response.setHeader('content-type', 'application/json')
    const { prompt } = JSON.parse(body) as { prompt: string }
    let isGone = false
    response.once('close', () => (isGone = !response.writableEnded))
    const finish = () => void response.end(JSON.stringify({ created: 1, data: [{ b64_json: PIXEL }] }))
    requests.push({ prompt, finish, isGone: () => isGone })
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    requests,
    [Symbol.asyncDispose]: () => closeServer(server),
  }
}

async function connectPainter(page: Page, baseUrl: string): Promise<void> {
  const ask = (method: 'POST' | 'PATCH', address: string, body: object) =>
    askDataApi(page, method, address, body)
  const endpoint = 'openai-chat-completions'
  const endpoints = { defaultChatEndpoint: endpoint, endpointConfigs: { [endpoint]: { baseUrl } } }
  await ask('POST', '/providers', { providerId: 'painter', name: 'Painter', ...endpoints })
  await ask('POST', '/providers/painter/api-keys', { key: 'any', label: 'any' })
  await ask('PATCH', '/providers/painter', { isEnabled: true })
  await ask('POST', '/models', [
    { providerId: 'painter', modelId: 'gpt-image-1' },
    // Without a model to talk to, the program still asks for its first service.
    { providerId: 'painter', modelId: 'gpt-4o' },
  ])
  await page.evaluate(() =>
    window.api.preference.set('feature.paintings.default_model_id', 'painter::gpt-image-1'),
  )
}

it('gives every picture to the painting that it was started for, and loses none', async () => {
  await using painter = await startPainter()
  await using app = await startApp()
  const { page } = app
  await connectPainter(page, painter.url)
  await page.reload()
  await page.evaluate(() =>
    window.api.ipcApi.request('navigation.open_route_in_main', { path: '/app/paintings' }),
  )

  const prompt = page.getByRole('textbox', { name: 'Describe the picture' })
  const paint = async (text: string) => {
    await prompt.fill(text)
    await prompt.press('Enter')
    await prompt.press('Enter')
    await expect.poll(() => painter.requests.at(-1)?.prompt).toBe(text)
    return painter.requests.at(-1)!
  }
  const show = (text: string) => page.getByRole('button', { name: `Show picture: ${text}` }).click()
  const readStored = async () =>
    (await askDataApi<{ items: Painting[] }>(page, 'GET', '/paintings')).items.map(
      (painting) => [painting.prompt, painting.files.output.length] as const,
    )

  const first = await paint('A lighthouse')
  await page.getByRole('button', { name: 'New picture' }).click()
  const second = await paint('A harbour')
  second.finish()
  await expect.poll(readStored).toEqual([['A harbour', 1]])
  first.finish()
  await expect.poll(readStored).toEqual([
    ['A lighthouse', 1],
    ['A harbour', 1],
  ])
  expect(painter.requests).toHaveLength(2)

  const stopped = await paint('A storm')
  await page.getByRole('button', { name: 'Stop' }).click()
  await expect.poll(stopped.isGone).toBe(true)
  expect(await readStored()).toEqual([
    ['A lighthouse', 1],
    ['A harbour', 1],
  ])

  // Leaving it keeps what was written, and the picture that was there.
  await show('A lighthouse')
  await expect.poll(() => prompt.inputValue()).toBe('A lighthouse')
  await expect.poll(readStored).toEqual([
    ['A lighthouse', 1],
    ['A storm', 1],
  ])

  // So does one of which nothing is painted yet.
  const add = page.getByRole('button', { name: 'New picture' })
  await add.click()
  await prompt.fill('A field of')
  await show('A storm')
  await expect.poll(() => prompt.inputValue()).toBe('A storm')
  await add.click()
  await expect.poll(() => prompt.inputValue()).toBe('A field of')
  await page.reload()
  await expect.poll(() => prompt.inputValue()).toBe('A field of')
})
