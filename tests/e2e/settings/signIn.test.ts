import type { ApiKeyEntry, Provider } from '@shared/data/provider'
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'

import { startModelServer } from '@tests/modelServer'
import { askDataApi } from '@tests/support/askDataApi'
import { readProfile } from '@tests/support/readProfile'
import { startApp } from '@tests/support/startApp'

import { answers, connectService, say, takeModels } from '../conversation/page'

const readKeys = async (page: Page, provider: string) => {
  const { keys } = await askDataApi<{ keys: ApiKeyEntry[] }>(page, 'GET', `/providers/${provider}/api-keys`)
  return keys.map(({ key }) => key)
}

it('takes the key of a service from its own page in the sign-in window, and from nobody else', async () => {
  await using models = await startModelServer()
  await using app = await startApp({ env: { SIGN_IN_REGISTRATIONS: '{"silicon":{"clientId":"mine"}}' } })
  const { page } = app
  await connectService(page, models)
  await takeModels(page)
  const give = (key: string) => `<script>opener.postMessage([{ secretKey: '${key}' }], '*')</script>`
  const serve = (address: string, body: string) =>
    page.context().route(address, (route) => route.fulfill({ contentType: 'text/html', body }))
  await serve('https://foreign.example/', `A stranger ${give('key-of-a-stranger')}`)
  await serve('https://account.siliconflow.cn/oauth?client_id=mine', 'Who are you?')
  await serve('https://account.siliconflow.cn/welcome', give('key-of-the-service'))

  await page.evaluate(() =>
    window.api.ipcApi.request('navigation.open_route_in_main', { path: '/settings/provider?id=silicon' }),
  )
  await page.getByRole('button', { name: 'Sign in with SiliconFlow' }).click()
  const signIn = await app.waitForPage('siliconflow.cn/oauth')
  await page.evaluate(() => postMessage([{ secretKey: 'key-of-another-window' }], '*'))
  await signIn.evaluate(() => location.assign('https://foreign.example/'))
  await signIn.getByText('A stranger').waitFor()
  await signIn.evaluate(() => location.assign('https://account.siliconflow.cn/welcome'))
  await page.getByText('API key received').waitFor()
  expect(await readKeys(page, 'silicon')).toEqual(['key-of-the-service'])
  await expect.poll(() => signIn.isClosed()).toBe(true)
})

it('begins with a link that brings a service and its key, which stands nowhere in the clear', async () => {
  await using models = await startModelServer()
  const data = {
    id: 'linked',
    name: 'Linked service',
    apiKey: 'key-0123456789-of-the-link',
    baseUrl: models.url,
  }
  const encoded = Buffer.from(JSON.stringify(data)).toString('base64')
  const link = `zentristudio://providers/api-keys?v=1&data=${encoded}`
  await using app = await startApp({ args: [link] })
  const { page } = app
  const question = page.getByRole('dialog', { name: 'Add Linked service?' })
  await question.getByText(new URL(models.url).host).waitFor()
  expect(await askDataApi<Provider[]>(page, 'GET', '/providers')).not.toContainEqual(
    expect.objectContaining({ id: 'linked' }),
  )
  await question.getByRole('button', { name: 'Add' }).click()
  await page.getByRole('button', { name: 'Connect' }).click()
  await takeModels(page)
  await say(page, 'Good morning')
  await answers(page).getByText('You said: Good morning').waitFor()
  expect(models.requests.at(-1)!.headers['authorization']).toBe(`Bearer ${data.apiKey}`)

  await app.quit()
  const profile = readProfile(app.folder)
  const found = ['Linked service', data.apiKey, encoded.slice(0, 40)].map((text) => profile.includes(text))
  expect(found).toEqual([true, false, false])
})
