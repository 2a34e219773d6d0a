import { mainProcess } from '@renderer/services/testing'

import { beforeEach, describe, expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'

import { renderUi, stopClock } from '@renderer/components/kit/testing'
import { SettingInput } from '@renderer/components/settings'
import { renderPage } from '@renderer/shell/testing'

import { ThemeColorPicker } from './appearance/ThemeColorPicker'
import { SettingsPage } from './SettingsPage'

const open = (name: string) =>
  renderPage(SettingsPage, { url: `/settings/${name}`, row: { path: '/settings' } })

beforeEach(() => {
  mainProcess.answer('command.set_recording', () => undefined)
  mainProcess.answer('system.get_native_theme', () => 'light')
  mainProcess.answer('app.get_info', () => ({}))
})

it('marks the page of any address below it, and is walked through with the arrow keys', async () => {
  await open('notifications/deep')
  const current = () => document.querySelectorAll('[data-ui~="settings.menu"] [aria-current=page]')
  await expect.element(page.getByRole('switch', { name: 'Backups' })).toBeVisible()
  expect([...current()].map((item) => item.textContent)).toEqual(['Notifications'])
  ;(current()[0] as HTMLElement).focus()
  await userEvent.keyboard('{ArrowDown}{Enter}')
  await expect.element(page.getByRole('heading', { name: 'System' })).toBeVisible()
  expect([...current()].map((item) => item.textContent)).toEqual(['System'])
})

describe('recording a shortcut', () => {
  const field = (name: string) => page.getByRole('button', { name: `Change the shortcut: ${name}` })
  const stored = () => mainProcess.preferences['shortcut.topic.rename']

  it('refuses keys that a command or the tabs have, and names whose they are', async () => {
    await open('shortcut')
    await field('Rename chat').click()
    await userEvent.keyboard('{Control>}n{/Control}')
    await expect.element(page.getByText('Already used by “New chat”')).toBeVisible()
    await userEvent.keyboard('{Control>}w{/Control}')
    await expect.element(page.getByText('Already used by “Close tab”')).toBeVisible()
    await userEvent.keyboard('{Escape}')
    expect(stored().binding).toEqual([])
  })

  it('waits for a whole combination, and switches the shortcut on', async () => {
    mainProcess.setPreference('shortcut.topic.rename', { binding: ['F3'], enabled: false })
    await open('shortcut')
    await field('Rename chat').click()
    await userEvent.keyboard('j{Control>}')
    expect(stored().binding).toEqual(['F3'])
    await userEvent.keyboard('j{/Control}')
    await vi.waitFor(() => expect(stored()).toEqual({ binding: ['CommandOrControl', 'J'], enabled: true }))
    await expect.element(field('Rename chat')).toHaveAttribute('aria-pressed', 'false')
  })

  it('begins by itself where the address names the command', async () => {
    await open('shortcut?command=topic.rename')
    await expect.element(field('Rename chat')).toHaveFocus()
    await userEvent.keyboard('{F4}')
    await vi.waitFor(() => expect(stored()).toEqual({ binding: ['F4'], enabled: true }))
  })
})

it('keeps what is typed on while a text is being stored', async () => {
  const { promise, resolve } = Promise.withResolvers<boolean>()
  const onStore = vi.fn(() => promise)
  await renderUi(<SettingInput label="Name" value="" onStore={onStore} />)
  await page.getByRole('textbox').fill('one')
  await userEvent.keyboard('{Enter}{Enter} more')
  resolve(true)
  await userEvent.tab()
  expect(onStore.mock.calls).toEqual([['one'], ['one more']])
})

it.each([
  ['fff', '#FFFFFF'],
  ['#1a2b3c', '#1A2B3C'],
  ['#12', undefined],
  ['red', undefined],
])('takes the typed colour %j as %s', async (text, color) => {
  const onChange = vi.fn()
  await renderUi(<ThemeColorPicker value="#2563eb" presets={[]} ariaLabel="Colour" onChange={onChange} />)
  const field = page.getByRole('textbox').last() // The first one opens the system's dialog.
  await field.fill(text)
  await userEvent.tab()
  expect(onChange.mock.calls).toEqual(color ? [[color]] : [])
  await expect.element(field).toHaveValue('#2563EB')
})

it('restarts for what only a new start takes up, but not before it is stored', async () => {
  const relaunch = vi.fn(async () => {})
  window.api.application = { relaunch }
  const key = 'BootConfig.app.disable_hardware_acceleration'
  mainProcess.setPreference(key, false)
  await open('system')
  const toggle = page.getByRole('switch', { name: 'Turn off hardware acceleration' })
  await toggle.click()
  await page.getByRole('button', { name: 'Cancel' }).click()
  expect(mainProcess.preferences[key]).toBe(false)

  stopClock()
  await toggle.click()
  await page.getByRole('button', { name: 'OK' }).click()
  await expect.element(toggle).toBeChecked()
  await vi.waitFor(() => expect(mainProcess.preferences[key]).toBe(true))
  expect(relaunch).not.toHaveBeenCalled()
  await vi.waitFor(() => {
    vi.advanceTimersByTime(500)
    expect(relaunch).toHaveBeenCalledOnce()
  })
})

it('keeps the old proxy when the typed address is none', async () => {
  mainProcess.setPreference('app.proxy.mode', 'custom')
  mainProcess.setPreference('app.proxy.url', 'http://old:1')
  await open('system')
  const address = page.getByRole('textbox', { name: 'Proxy address' })
  for (const wrong of ['a word', 'htp://new:2', 'socks5://new']) {
    await address.fill(wrong)
    await userEvent.keyboard('{Enter}')
    await expect.element(page.getByText(/^Enter an address such as/)).toBeVisible()
    expect(mainProcess.preferences['app.proxy.url']).toBe('http://old:1')
    await address.fill('')
  }
  await address.fill('new:2')
  await userEvent.keyboard('{Enter}')
  await vi.waitFor(() => expect(mainProcess.preferences['app.proxy.url']).toBe('http://new:2'))
})

it('shows a gateway as switched on that found its port taken, and moves it to the next one', async () => {
  mainProcess.setPreference('feature.api_gateway.enabled', true)
  mainProcess.serve('GET', '/models', () => [])
  mainProcess.serve('GET', '/providers', () => [])
  const restart = vi.fn(() => ({ success: true }))
  mainProcess.answer('api_gateway.restart', restart)
  await open('api-gateway')
  mainProcess.syncCache({
    type: 'shared',
    key: 'feature.api_gateway.start_failure',
    value: 'Another program uses port 23333.',
  })
  const offer = page.getByRole('switch', { name: 'Offer my models to other programs' })
  await expect.element(offer).toBeChecked()
  await expect.element(page.getByText(/not running: Another program uses/)).toBeVisible()
  await page.getByRole('textbox', { name: 'Port' }).fill('23334')
  await userEvent.keyboard('{Enter}')
  await vi.waitFor(() => expect(restart).toHaveBeenCalledOnce())
  expect(mainProcess.preferences['feature.api_gateway.port']).toBe(23334)
})
