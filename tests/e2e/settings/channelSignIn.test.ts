import { expect, it, vi } from 'vitest'

import { startFeishu } from '@tests/chatPlatforms/feishu'
import { startWeChat } from '@tests/chatPlatforms/wechat'
import { startModelServer } from '@tests/modelServer'
import { startApp } from '@tests/support/startApp'
import { takePicture } from '@tests/support/takePicture'

import { connectService, takeModels } from '../conversation/page'

it('shows codes to scan, and connects by itself once somebody has confirmed', async () => {
  const feishu = await startFeishu()
  const wechat = await startWeChat()
  await using models = await startModelServer({ reply: 'At your service' })
  const env = {
    FEISHU_API_URL: feishu.url,
    FEISHU_ACCOUNTS_URL: feishu.url,
    WECHAT_API_URL: wechat.url,
    WECHAT_CDN_URL: wechat.url,
  }
  await using app = await startApp({ env })
  const { page } = app
  const picture = (name: string) => takePicture(page, name)
  await connectService(page, models)
  await takeModels(page)
  await page.getByRole('button', { name: 'Settings' }).click()
  await page.getByRole('button', { name: 'Chat channels' }).click()

  await page.getByRole('button', { name: 'Feishu / Lark' }).click()
  await page.getByRole('button', { name: 'Add channel' }).click()
  await page.getByRole('img', { name: 'Code to scan' }).waitFor()
  await picture('feishu-code')
  feishu.registration = { error: 'expired_token' }
  await page.getByText('The code has expired.').waitFor()
  await picture('feishu-expired')
  feishu.registration = { error: 'authorization_pending' }
  await page.getByRole('button', { name: 'New code' }).click()
  await page.getByRole('img', { name: 'Code to scan' }).waitFor()
  feishu.registration = { client_id: feishu.appId, client_secret: feishu.appSecret }
  await page.getByText(/^Connected/).waitFor()
  await page.getByRole('img', { name: 'Code to scan' }).waitFor({ state: 'detached' })
  // What is changed now must not take the new keys away.
  await page.getByLabel('Allowed chats').fill('oc_1')
  await page.getByLabel('Allowed chats').press('Enter')
  await vi.waitFor(async () => expect(await page.getByLabel('App ID').inputValue()).toBe(feishu.appId))
  await picture('feishu-connected')
  feishu.write('oc_1', 'text', { text: 'Are you there?' })
  await vi.waitFor(() =>
    expect(JSON.stringify([feishu.sent, ...feishu.cards.values()])).toContain('At your service'),
  )

  await page.getByRole('button', { name: 'WeChat' }).click()
  await page.getByRole('button', { name: 'Add channel' }).click()
  await page.getByRole('img', { name: 'Code to scan' }).waitFor()
  await picture('wechat-code')
  wechat.scan('need_verifycode')
  const number = page.getByLabel('Number on your phone')
  await number.fill('24')
  await number.press('Enter')
  await page.getByText('That was another number.').waitFor()
  await picture('wechat-number')
  await number.fill(wechat.number)
  await number.press('Enter')
  await page.getByText(/^Connected/).waitFor()
  await picture('wechat-connected')
  await feishu.stop()
  await wechat.stop()
})
