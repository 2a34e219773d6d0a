import { expect, it, vi } from 'vitest'

import { startTelegram } from '@tests/chatPlatforms/telegram'
import { startModelServer } from '@tests/modelServer'
import { startApp } from '@tests/support/startApp'
import { takePicture } from '@tests/support/takePicture'

import { connectService, takeModels } from '../conversation/page'

it('connects an agent to a chat program, and answers the one chat that is allowed', async () => {
  const telegram = await startTelegram()
  await using models = await startModelServer({ reply: 'At your service' })
  await using app = await startApp({ env: { TELEGRAM_API_URL: telegram.url } })
  const { page } = app
  const picture = (name: string) => takePicture(page, name)
  await connectService(page, models)
  await takeModels(page)
  await page.getByRole('button', { name: 'Settings' }).click()
  await page.getByRole('button', { name: 'Chat channels' }).click()
  await page.getByRole('button', { name: 'Add channel' }).click()
  await page.getByText('Not connected').waitFor()
  expect(await page.getByText('Telegram bot token is required').count()).toBe(0)
  await picture('channel-new')
  await page.getByLabel('Bot token').fill(telegram.token)
  await page.getByLabel('Bot token').press('Enter')
  await page.getByText(/^Connected/).waitFor()

  telegram.write(42, '/whoami')
  await vi.waitFor(() => expect(telegram.sent[0]?.text).toContain('42'))
  await page.getByLabel('Allowed chats').fill('42')
  await page.getByLabel('Allowed chats').press('Enter')
  await page.getByText('Allowed chats: 1').waitFor()
  telegram.write(42, 'Are you there?')
  telegram.write(13, 'Let me in')
  await vi.waitFor(() => expect(telegram.sent.at(-1)?.text).toBe('At your service'))
  expect(telegram.sent.map(({ chat }) => chat)).toEqual([42, 42])

  await page.getByRole('button', { name: 'Log: Telegram' }).click()
  await page.getByText('the chat 13 is not on the list').waitFor()
  await picture('channel-log')
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'Add channel' }).waitFor()
  await telegram.stop()
})
