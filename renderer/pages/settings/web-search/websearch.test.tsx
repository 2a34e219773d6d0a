import { mainProcess } from '@renderer/services/testing'

import { IpcError } from '@shared/ipc/IpcError'
import { expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'

import { renderPage } from '@renderer/shell/testing'

import { SettingsPage } from '../SettingsPage'
import { parseWebSearchBlacklistInput } from './parseWebSearchBlacklistInput'

const overrides = () => mainProcess.preferences['chat.web_search.provider_overrides']

it('sets up a service, keeps its keys apart and says what it answers', async () => {
  mainProcess.answer('web_search.search_keywords', () => {
    throw new IpcError('FAILED', 'Tavily search failed: HTTP 401 no such key')
  })
  mainProcess.setPreference('chat.web_search.default_search_keywords_provider', 'tavily')
  await renderPage(SettingsPage, { url: '/settings/websearch', row: { path: '/settings' } })
  const field = page.getByRole('textbox', { name: /API key/ })
  await field.fill('tvly-one-secret, tvly-two-secret')
  await userEvent.keyboard('{Enter}')
  await vi.waitFor(() =>
    expect(overrides()).toEqual({ tavily: { apiKeys: ['tvly-one-secret', 'tvly-two-secret'] } }),
  )
  await field.fill('tvly-two-secret')
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('alert')).toBeVisible()
  await userEvent.keyboard('{Escape}')
  await page
    .getByRole('button', { name: /^Delete/ })
    .first()
    .click()
  await page.getByRole('dialog').getByRole('button', { name: 'Delete', exact: true }).click()
  await vi.waitFor(() => expect(overrides()).toEqual({ tavily: { apiKeys: ['tvly-two-secret'] } }))

  await page.getByRole('button', { name: 'Check' }).click()
  await expect.element(page.getByText(/HTTP 401 no such key/)).toBeVisible()

  const address = page.getByRole('textbox', { name: 'Address' })
  await address.fill('http://mirror.example')
  await userEvent.keyboard('{Enter}')
  await vi.waitFor(() => expect(overrides()?.tavily?.capabilities).toBeDefined())
  await address.fill('')
  await userEvent.keyboard('{Enter}')
  await expect.element(address).toHaveValue('https://api.tavily.com')
})

it('names the lines that block no website', () => {
  const text =
    ' *://*.spam.example/* \n\nspam.example\n/ad(s)?\\./\n/(/\n/\n<all_urls>\nhttps://a.example:80/'
  expect(parseWebSearchBlacklistInput(text)).toEqual({
    validDomains: ['*://*.spam.example/*', '/ad(s)?\\./', '<all_urls>'],
    invalidEntries: ['spam.example', '/(/', '/', 'https://a.example:80/'],
  })
})
