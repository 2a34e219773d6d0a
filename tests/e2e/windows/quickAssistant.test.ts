import { describe, expect, it, onTestFinished, vi } from 'vitest'

import { findOnScreen, startDisplay, user, whyNoDisplay } from '@runtime/fixtures/display'
import { startModelServer } from '@tests/modelServer'
import { askPage } from '@tests/support/askPage'
import { prepareChats } from '@tests/support/longChats'
import { PATIENCE_MS } from '@tests/support/patienceMs'
import { startApp } from '@tests/support/startApp'

describe.skipIf(whyNoDisplay)(`the quick assistant${whyNoDisplay && ` (skipped: ${whyNoDisplay})`}`, () => {
  it('comes and goes with one key, and takes with it what was said', async () => {
    onTestFinished(await startDisplay())
    await using server = await startModelServer()
    const first = await startApp()
    await prepareChats(first.page, server.url)
    await first.page.evaluate(() => window.api.preference.set('feature.quick_assistant.enabled', true))
    await first.quit()
    await using app = await startApp({ folder: first.folder, headless: false, waitForWindow: false })

    const isShown = () => findOnScreen('Quick assistant') !== undefined
    const readPage = () => askPage<string>(app.debugPort, '/quickAssistant/', 'document.body.innerText')
    const pressKey = () => user('key', 'ctrl+shift+space')
    const clickElsewhere = () => user('mousemove', '1150', '780', 'click', '1')
    const open = async () => {
      // A key that is pressed just after the start may come too early.
      await vi.waitFor(async () => {
        pressKey()
        await vi.waitFor(() => expect(isShown()).toBe(true), 3000)
      }, PATIENCE_MS)
      await expect.poll(readPage).toContain('The tide')
      const hasCaret = `document.hasFocus() && document.activeElement.matches('input')`
      await expect.poll(() => askPage(app.debugPort, '/quickAssistant/', hasCaret)).toBe(true)
    }
    await expect.poll(readPage).toContain('Ask the assistant')
    const copy = `document.hasFocus() && navigator.clipboard.writeText('The tide').then(() => true)`
    await expect.poll(() => askPage(app.debugPort, '/main/', copy)).toBe(true)

    await open()
    server.next({ text: 'The moon pulls.', hold: { after: 1, until: new Promise(() => {}) } })
    user('key', 'Return')
    await expect.poll(readPage).toContain('The')
    await expect.poll(() => server.requests.length).toBe(1)
    clickElsewhere()
    await expect.poll(isShown).toBe(false)
    await expect.poll(() => server.requests[0]!.isCutOff).toBe(true)
    expect(await readPage()).not.toContain('The')

    await open()
    pressKey()
    await expect.poll(isShown).toBe(false)
    expect(server.requests).toHaveLength(1)
  })
})
