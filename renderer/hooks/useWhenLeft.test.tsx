import { Activity } from 'react'
import { expect, it, vi } from 'vitest'
import { render } from 'vitest-browser-react'

import { useWhenLeft } from './useWhenLeft'

it('runs when the caller goes or its window closes, also in a hidden tab, and not when the tab hides', async () => {
  const run = vi.fn()
  const Form = () => (useWhenLeft(run), null)
  const tab = (mode: 'visible' | 'hidden', isThere = true) => (
    <Activity mode={mode}>{isThere && <Form />}</Activity>
  )
  const screen = await render(tab('visible'))
  await screen.rerender(tab('hidden'))
  expect(run).not.toHaveBeenCalled()
  window.dispatchEvent(new Event('beforeunload'))
  expect(run).toHaveBeenCalledTimes(1)
  await screen.rerender(tab('hidden', false))
  expect(run).toHaveBeenCalledTimes(2)
})
