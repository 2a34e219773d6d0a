import type { Model } from '@shared/data/model'
import type { Provider } from '@shared/data/provider'
import type { Page } from 'playwright-core'
import { expect, it, vi } from 'vitest'

import { startModelServer } from '@tests/modelServer'
import { askDataApi } from '@tests/support/askDataApi'
import { startApp } from '@tests/support/startApp'

import { connectService, say, takeModels } from '../conversation/page'

const listModels = async (page: Page, provider: string) => {
  const providers = await askDataApi<Provider[]>(page, 'GET', '/providers')
  const { id } = providers.find(({ name }) => name === provider)!
  const models = await askDataApi<Model[]>(page, 'GET', '/models')
  return models.filter(({ providerId }) => providerId === id).map(({ apiModelId }) => apiModelId)
}

it('connects a service of one’s own, takes some of its many models, and keeps the one that is needed', async () => {
  const trio = ['trio/one', 'trio/two', 'trio/three']
  const offered = [...trio, ...Array.from({ length: 397 }, (_, index) => `house/model-${index}`)]
  await using first = await startModelServer()
  await using house = await startModelServer({ models: offered, keys: ['right'] })
  await using app = await startApp()
  const { page } = app
  await connectService(page, first)
  await takeModels(page)

  await page.keyboard.press('Control+,')
  await page.getByRole('button', { name: 'Add service' }).click()
  const editor = page.getByRole('dialog')
  await editor.getByLabel('Name').fill('House')
  await editor.getByLabel('Address').fill(house.url)
  await editor.getByLabel('API key', { exact: true }).fill('right')
  await editor.getByRole('button', { name: 'Add', exact: true }).click()

  const drawer = page.getByRole('dialog', { name: 'Models of the service' })
  await drawer.getByText('All 400 models').waitFor()
  for (const name of ['trio', 'model-39']) {
    await drawer.getByRole('searchbox').fill(name)
    await drawer.getByRole('checkbox').first().click()
  }
  await drawer.getByText('to add').waitFor()
  await drawer.getByRole('button', { name: 'Save' }).click()
  await drawer.waitFor({ state: 'hidden' })
  const taken = await listModels(page, 'House')
  expect(taken).toEqual(expect.arrayContaining(trio))
  expect(taken.length).toBeGreaterThan(10)
  expect(taken.length).toBeLessThan(40)
  // With its models it is in use, and stands first.
  const rows = page.getByRole('navigation', { name: 'Model services' }).locator('[data-provider]')
  await expect.poll(() => rows.first().innerText()).toContain('House')

  await page.getByRole('tab', { name: /chat/i }).first().click()
  await page.getByRole('button', { name: /^Model\b/ }).click()
  await page.keyboard.type('trio two')
  const item = await page.getByTestId(/model-selector-item-.*trio\/two/).getAttribute('data-testid')
  await page.keyboard.press('Enter')
  await page
    .getByRole('button', { name: /^Model\b/ })
    .getByText('two')
    .waitFor()
  await say(page, 'Good morning')
  await page.getByText('You said: Good morning').first().waitFor()
  expect(house.requests.at(-1)!.headers['authorization']).toBe('Bearer right')

  const model = item!.replace('model-selector-item-', '') as `${string}::${string}`
  await page.evaluate((id) => window.api.preference.set('chat.default_model_id', id), model)
  await page.keyboard.press('Control+,')
  await page.getByRole('searchbox', { name: 'Search models' }).fill('trio')
  await page.getByRole('button', { name: 'Delete: trio', exact: true }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Delete', exact: true }).click()
  await page.getByText('This model is set as a default model.').waitFor()
  await vi.waitFor(async () =>
    expect((await listModels(page, 'House')).filter((id) => id.startsWith('trio'))).toEqual(['trio/two']),
  )
})
