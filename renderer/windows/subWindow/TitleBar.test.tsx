import { mainProcess } from '@renderer/services/testing'

import { beforeAll, expect, it } from 'vitest'
import { render } from 'vitest-browser-react'

import { initI18n } from '@renderer/i18n'

import { TitleBar } from './TitleBar'

beforeAll(initI18n)

it('still knows that its window stays on top when the page is loaded again', async () => {
  const wishes: unknown[] = []
  mainProcess.answer('window.sub.set_always_on_top', (on) => wishes.push(on) > 0)
  const load = () =>
    render(<TitleBar tab={{ id: 'a', type: 'route', url: '/app/chat?topic=1', title: 'Greetings' }} />)
  for (const isPinned of [false, true, false]) {
    const screen = await load()
    const pin = screen.getByRole('button', { name: /on top/ })
    await expect.element(pin).toHaveAttribute('aria-pressed', String(isPinned))
    await pin.click()
    await expect.element(pin).toHaveAttribute('aria-pressed', String(!isPinned))
    await screen.unmount()
  }
  expect(wishes).toEqual([true, false, true])
})
