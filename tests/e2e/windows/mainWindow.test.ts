import type { Page } from 'playwright-core'
import { describe, expect, it, vi } from 'vitest'

import { requestRoute } from '@tests/support/askRoute'
import { startApp } from '@tests/support/startApp'

/** How the browser has the window: the truth behind what the program believes. */
async function browserBounds(page: Page) {
  const session = await page.context().newCDPSession(page)
  return (await session.send('Browser.getWindowForTarget')).bounds
}

/** Ends the page's process, as too little memory would. */
async function crash(page: Page): Promise<void> {
  const session = await page.context().newCDPSession(page)
  session.send('Page.crash').catch(() => {}) // A dead page can't answer.
}

describe('the main window', () => {
  it('serves its own page alone', async () => {
    await using app = await startApp()
    expect(await requestRoute(app.page, 'window.is_maximized')).toEqual({ ok: true, data: false })
    expect(await requestRoute(app.page, 'constructor')).toMatchObject({ error: { code: 'ROUTE_NOT_FOUND' } })
    expect(await requestRoute(app.page, 'window.set_full_screen', 'yes')).toMatchObject({
      error: { code: 'VALIDATION_FAILED', data: { issues: [{ code: 'invalid_type' }] } },
    })

    const frame = await app.page.evaluateHandle(async () => {
      const element = document.createElement('iframe')
      element.src = location.href
      const loaded = new Promise((resolve) => (element.onload = resolve))
      document.body.append(element)
      await loaded
      return element
    })
    const inside = (await frame.contentFrame())!
    expect(await inside.evaluate(() => 'api' in window)).toBe(false)
  })

  it('ends the program when it closes, and opens again where it was', async () => {
    const first = await startApp()
    const session = await first.page.context().newCDPSession(first.page)
    const { windowId } = await session.send('Browser.getWindowForTarget')
    const bounds = { left: 60, top: 40, width: 1000, height: 650 }
    await session.send('Browser.setWindowBounds', { windowId, bounds })
    void first.page.evaluate('close()').catch(() => {}) // The page goes before the answer comes.
    expect(await first.ended).toBe(0)

    await using second = await startApp({ folder: first.folder })
    expect(await browserBounds(second.page)).toMatchObject(bounds)
  })

  it('comes forward when the program is started again', async () => {
    await using app = await startApp()
    await requestRoute(app.page, 'window.minimize')
    await vi.waitFor(async () => expect((await browserBounds(app.page)).windowState).toBe('minimized'))
    const second = await startApp({ folder: app.folder, waitForWindow: false })
    expect(await second.ended).toBe(0)
    await vi.waitFor(async () => expect((await browserBounds(app.page)).windowState).toBe('normal'))
    expect(app.pages()).toHaveLength(1)
  })

  it('reloads when its page process dies, and ends the program when that happens twice', async () => {
    await using app = await startApp()
    await app.page.evaluate(() => (document.title = 'before'))
    await crash(app.page)
    await vi.waitFor(async () => expect(await app.page.title()).not.toBe('before'))
    // The browser's tools may still be busy with the first crash and not hear of the second.
    const again = setInterval(() => void crash(app.page).catch(() => {}), 2000)
    expect(await app.ended.finally(() => clearInterval(again))).toBe(1)
  })

  it.runIf(process.platform === 'linux')('opens links to other sites in the system browser', async () => {
    await using app = await startApp()
    await app.page.waitForLoadState()
    const address = app.page.url()
    await app.page.evaluate(() => {
      document.body.innerHTML = `
        <a href="https://example.com/here">here</a>
        <a href="https://example.com/there" target="_blank">there</a>`
    })
    await app.page.getByText('here', { exact: true }).click()
    await app.page.getByText('there').click()
    await app.page.evaluate(() => window.open('https://example.com/script'))
    const links = ['here', 'script', 'there'].map((name) => `https://example.com/${name}`)
    await vi.waitFor(() => expect(app.openedOutside().toSorted()).toEqual(links))
    expect([app.page.url(), app.pages().length]).toEqual([address, 1])
  })
})
