import { mainProcess } from '@renderer/services/testing'

import { beforeEach, expect, it, vi } from 'vitest'
import { render } from 'vitest-browser-react'

import { GuestFrame } from '.'

const added = vi.fn()
beforeEach(() => {
  added.mockClear()
  mainProcess.answer<{ html: string }>('guest.add', (input) => {
    added(input)
    return `data:text/html,${encodeURIComponent(input.html)}`
  })
})

const telling = (message: object) =>
  `<script>parent.postMessage(${JSON.stringify(message)}, '*')</script><p>Hello</p>`
const frames = () => [...document.querySelectorAll('iframe')].map(({ src }) => decodeURIComponent(src))

it('tells the height of the page, and nothing that makes no sense', async () => {
  const onHeight = vi.fn()
  const html = telling({ guest: 'height', value: 'high' }) + telling({ guest: 'height', value: 480 })
  await render(<GuestFrame title="Chart" html={html} hasNetwork onHeight={onHeight} />)
  await vi.waitFor(() => expect(onHeight.mock.calls).toEqual([[480]]))
  expect(added).toHaveBeenCalledExactlyOnceWith({ html, hasNetwork: true })
})

it('keeps a page until the next one is there', async () => {
  const screen = await render(<GuestFrame title="Chart" html="one" />)
  await vi.waitFor(() => expect(frames()).toEqual(['data:text/html,one']))
  const next = Promise.withResolvers<string>()
  mainProcess.answer('guest.add', () => next.promise)
  await screen.rerender(<GuestFrame title="Chart" html="two" />)
  expect(frames()).toEqual(['data:text/html,one'])
  next.resolve('data:text/html,two')
  await vi.waitFor(() => expect(frames()).toEqual(['data:text/html,two']))
})
