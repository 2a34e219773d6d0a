import type { Preferences } from '@shared/data/preference'
import type { Page } from 'playwright-core'
import { expect, it, vi } from 'vitest'

import { startApp, type StartedApp } from '@tests/support/startApp'

/** A second window with the same page, as far as its settings go. */
async function openSecondWindow(app: StartedApp): Promise<Page> {
  const tab = { id: 'second', type: 'route', url: '/', title: 'Second' }
  await app.page.evaluate((input) => window.api.ipcApi.request('tab.detach', input), tab)
  const page = await app.waitForPage('/windows/subWindow/')
  await page.getByText('Second').waitFor()
  return page
}

const set = <Key extends keyof Preferences>(page: Page, key: Key, value: Preferences[Key]) =>
  page.evaluate(
    ([name, next]) => window.api.preference.set(name as 'ui.theme_mode', next as 'dark'),
    [key, value],
  )

/** What the page looks like, and a mark that a reload would wipe off. */
const look = (page: Page) =>
  page.evaluate(() => ({
    root: document.documentElement.className,
    body: document.body.className,
    accent: document.documentElement.style.getPropertyValue('--zs-theme-primary'),
    mark: document.title,
  }))

it('changes the look of every open window at once, without a reload', async () => {
  await using app = await startApp()
  await app.page.locator('#spinner').waitFor({ state: 'detached' })
  const windows = [app.page, await openSecondWindow(app)]
  for (const page of windows) {
    await page.locator('#spinner').waitFor({ state: 'detached' })
    await page.evaluate(() => (document.title = 'same page'))
  }

  const [first, second] = windows as [Page, Page]
  await set(first, 'ui.theme_mode', 'dark')
  await set(second, 'ui.theme_user.color_primary', 'rgb(255, 0, 128)')
  const dark = { root: 'dark', body: 'dark', accent: '#ff0080', mark: 'same page' }
  const looks = () => Promise.all(windows.map(look))
  await vi.waitFor(async () => expect(await looks()).toEqual([dark, dark]))

  // A colour that is none must not keep the next window from opening.
  await set(first, 'ui.theme_user.color_primary', 'no colour')
  await set(first, 'ui.theme_mode', 'light')
  await second.reload()
  const light = { root: 'light', body: 'light', accent: '#2563EB' }
  await vi.waitFor(async () => expect(await looks()).toMatchObject([light, light]))
  await vi.waitFor(() => expect(app.log()).toContain('"no colour" is no colour'))
})
