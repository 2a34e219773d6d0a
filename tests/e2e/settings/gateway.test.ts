import OpenAI from 'openai'
import { expect, it, vi } from 'vitest'

import { startModelServer } from '@tests/modelServer'
import { freePort } from '@tests/support/freePort'
import { startApp } from '@tests/support/startApp'

import { connectService, takeModels } from '../conversation/page'

it('lets a program in with the address and the key of its page, also when it has moved, and logs no key', async () => {
  await using server = await startModelServer()
  await using app = await startApp()
  const { page } = app
  await connectService(page, server)
  await takeModels(page)
  await page.keyboard.press('Control+,')
  await page.getByRole('button', { name: 'API gateway' }).click()
  const port = page.getByRole('textbox', { name: 'Port' })
  await port.fill(String(await freePort()))
  await page.getByRole('switch', { name: 'Offer my models to other programs' }).click()
  await page.getByText('API gateway started').waitFor()
  const newPort = String(await freePort())
  await port.fill(newPort)
  await page.keyboard.press('Enter')
  await page.getByText('API gateway restarted').waitFor()
  await page.getByRole('button', { name: 'Show API key' }).click()

  const apiKey = (await page.getByText(/^zs-/).textContent())!
  const client = new OpenAI({ baseURL: `http://127.0.0.1:${newPort}/v1`, apiKey, maxRetries: 0 })
  const { data } = await client.models.list()
  const messages = [{ role: 'user' as const, content: 'Hello' }]
  const { choices } = await client.chat.completions.create({ model: data[0]!.id, messages })
  expect(choices[0]!.message.content).toBe('You said: Hello')
  await vi.waitFor(() => expect(app.log()).toContain('API request completed'))
  expect(app.log()).not.toContain(apiKey)
})
