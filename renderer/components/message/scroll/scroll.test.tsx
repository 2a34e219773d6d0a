import '@renderer/services/testing'

import { useRef } from 'react'
import { expect, it, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { page, userEvent } from 'vitest/browser'

import { CodeStyleProvider } from '../code/CodeStyleProvider'
import { CodeViewer } from '../code/CodeViewer'
import {
  canConsumeVerticalWheel,
  ScrollOwnershipProvider,
  useRequestScrollReadingControl,
  useMessageScrollContainer,
} from '.'

/** A box of 100 pixels with so much in it. */
function createBox(content: number, style = 'overflow-y:auto'): HTMLElement {
  const box = document.createElement('div')
  box.style.cssText = `height:100px;${style}`
  box.innerHTML = `<div style="height:${content}px"></div>`
  document.body.append(box)
  return box
}

it.each([
  ['at the top, upwards', 300, 0, -1, false],
  ['at the top, downwards', 300, 0, 1, true],
  ['at the end, downwards', 300, 200, 1, false],
  ['a pixel before the end', 300, 199, 1, false],
  ['in the middle, without a turn', 300, 50, 0, false],
  ['with a pixel too much', 101, 0, 1, false],
])('decides whether a box takes the wheel: %s', (_, content, scrollTop, delta, expected) => {
  const box = createBox(content)
  box.scrollTop = scrollTop
  expect(canConsumeVerticalWheel(box, delta)).toBe(expected)
  box.style.overscrollBehavior = 'contain'
  expect(canConsumeVerticalWheel(box, delta)).toBe(content > 101)
  box.style.overflowY = 'hidden'
  expect(canConsumeVerticalWheel(box, delta)).toBe(false)
})

it('lets a box inside the list scroll to its ends, and the list from there on', async () => {
  const line = (index: number) => `line ${index}`
  await render(
    <div data-testid="list" style={{ height: 300, overflowY: 'auto' }}>
      <p style={{ height: 50 }} />
      <CodeStyleProvider>
        <CodeViewer
          value={Array.from({ length: 30 }, (_, index) => line(index)).join('\n')}
          language="text"
          maxHeight={150}
        />
      </CodeStyleProvider>
      <p style={{ height: 900 }} />
    </div>,
  )
  const list = page.getByTestId('list').element()
  const viewer = document.querySelector('.code-viewer')!
  const turn = async (y: number, ...areScrolled: boolean[]) => {
    await userEvent.wheel(viewer, { delta: { y } })
    // A new turn, not more of the last one.
    await new Promise((resolve) => setTimeout(resolve, 700))
    await vi.waitFor(() => expect([viewer.scrollTop > 0, list.scrollTop > 0]).toEqual(areScrolled))
  }
  await turn(100, true, false)
  await turn(2000, true, false)
  await vi.waitFor(() =>
    expect(viewer.scrollTop + viewer.clientHeight).toBeGreaterThan(viewer.scrollHeight - 2),
  )
  await turn(40, true, true)
  await turn(-2000, false, true)
  await turn(-2000, false, false)
})

it('tells views the list that scrolls them, and nothing outside one', async () => {
  const requestReadingControl = vi.fn()
  const results: (HTMLElement | null)[] = []
  function Asking() {
    const near = useRef<HTMLButtonElement>(null)
    const getScrollContainer = useMessageScrollContainer()
    const keepReader = useRequestScrollReadingControl(near)
    const ask = () => {
      keepReader()
      results.push(getScrollContainer())
    }
    return (
      <button ref={near} onClick={ask}>
        Ask
      </button>
    )
  }
  function List() {
    const container = useRef<HTMLDivElement>(null)
    return (
      <ScrollOwnershipProvider scrollContainerRef={container} requestReadingControl={requestReadingControl}>
        <div ref={container} id="list">
          <Asking />
        </div>
      </ScrollOwnershipProvider>
    )
  }
  const screen = await render(<List />)
  const list = document.getElementById('list')
  await page.getByRole('button').click()
  await screen.rerender(<Asking />)
  await page.getByRole('button').click()
  expect(results).toEqual([list, null])
  expect(requestReadingControl).toHaveBeenCalledOnce()
})
