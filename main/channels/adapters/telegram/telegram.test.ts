import { expect, it, vi } from 'vitest'

import { startTelegram } from '@tests/chatPlatforms/telegram'
import { playPlatform, testChannels } from '@tests/support/testChannels'

async function testTelegram(allowed: number[]) {
  const telegram = await playPlatform(startTelegram, 'TELEGRAM_API_URL')
  const channels = await testChannels()
  const config = { bot_token: telegram.token, allowed_chat_ids: allowed.map(String) }
  const channel = await channels.openChannel('telegram', config)
  return { ...channels, telegram, channel }
}

it('answers messages that come close together at once, each chat by itself', async () => {
  const { telegram, server } = await testTelegram([1, 2])
  server.reply = ({ body }) => (JSON.stringify(body).includes('weather') ? 'Rain.' : 'Noon.')
  telegram.write(1, 'How is')
  telegram.write(1, 'the weather')
  const last = telegram.write(1, 'today?')
  telegram.write(2, 'What time is it?')
  await vi.waitFor(() => expect(telegram.sent).toHaveLength(2))
  expect(telegram.sent).toContainEqual(
    expect.objectContaining({
      chat: 1,
      text: 'Rain\\.',
      reply_parameters: expect.objectContaining({ message_id: last }),
    }),
  )
  expect(telegram.sent).toContainEqual(expect.objectContaining({ chat: 2, text: 'Noon\\.' }))
})
