import { beforeAll, expect, it } from 'vitest'

import { findOnScreen, startDisplay, user, whyNoDisplay } from '@runtime/fixtures/display'
import { openSelectingProgram } from '@runtime/fixtures/selectingProgram'

import { startModelServer } from '@tests/modelServer'
import { startApp } from '@tests/support/startApp'

import { connectService, takeModels } from '../conversation/page'

beforeAll(() => (whyNoDisplay ? undefined : startDisplay()))

it.skipIf(whyNoDisplay)(
  'explains text that is selected in another program, and ends with its window',
  async () => {
    await using server = await startModelServer()
    await using app = await startApp({ headless: false })
    await connectService(app.page, server)
    await takeModels(app.page)
    // The display has no other program with a name, and our own windows are left alone unless somebody asks for them.
    await app.page.evaluate(() =>
      window.api.preference.setMultiple({
        'feature.selection.filter_mode': 'whitelist',
        'feature.selection.filter_list': ['vorelith'],
        'feature.selection.enabled': true,
      }),
    )
    const toolbar = await app.waitForPage('/selectionToolbar/')
    const program = await openSelectingProgram()

    const explain = async (text: string) => {
      user('mousemove', '200', '300', 'mousedown', '1')
      await program.select(text)
      user('mousemove', '300', '300', 'mouseup', '1')
      await expect.poll(() => findOnScreen('Selection assistant')).toBeDefined()
      await toolbar.getByRole('button', { name: 'Explain' }).dispatchEvent('click')
      await expect.poll(() => findOnScreen('^Explain$')).toBeDefined()
      expect(findOnScreen('Selection assistant')).toBeUndefined()
      return app.waitForPage('/selectionAction/')
    }
    server.next({ text: 'The moon pulls the water. '.repeat(500), pace: 20 })
    const page = await explain('Tides')
    await page.getByText('The moon pulls').first().waitFor()
    const asked = server.requests.filter(({ call }) => call?.prompt.includes('Tides'))
    user('key', 'Escape')
    await expect.poll(() => findOnScreen('^Explain$')).toBeUndefined()
    await expect.poll(() => asked.map(({ isCutOff }) => isCutOff)).toEqual([true])

    server.next({ silent: true })
    await explain('Rainbows')
    await page.getByText('Rainbows').first().waitFor()
    expect(await page.locator('body').innerText()).not.toMatch(/Tides|moon/)
    program.close()
  },
)
