import '@renderer/services/testing'

import { type RefObject, useRef } from 'react'
import { expect, it, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { page, userEvent } from 'vitest/browser'

import { stopClock } from '@renderer/components/kit/testing'

import { CodeStyleProvider } from '../code/CodeStyleProvider'
import { CodeViewer } from '../code/CodeViewer'
import {
  canConsumeVerticalWheel,
  isWheelConsumedByEmbeddedDocument,
  type ScrollOwnership,
  ScrollOwnershipProvider,
  useDelayedScrollActivation,
  useRequestScrollReadingControl,
  useScrollRuntimeBoundary,
  useScrollRuntimeNavigation,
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

it('knows whether a page within the page takes the wheel', async () => {
  const frame = document.createElement('iframe')
  frame.height = '100'
  frame.srcdoc =
    '<p id="text">Text</p><div id="box" style="height:50px;overflow:auto"><p style="height:90px">a</p></div><p style="height:500px">'
  document.body.append(frame)
  await new Promise((resolve) => (frame.onload = resolve))
  const inner = frame.contentDocument!
  const turn = (target: Node, deltaY: number) =>
    isWheelConsumedByEmbeddedDocument({ target, deltaY } as unknown as WheelEvent)
  const text = inner.getElementById('text')!.firstChild!
  const box = inner.getElementById('box')!
  expect([turn(text, 1), turn(text, -1), turn(box, 1), turn(box, -1)]).toEqual([true, false, true, false])
  inner.documentElement.scrollTop = 10_000
  expect([turn(text, 1), turn(text, -1), turn(box, 1)]).toEqual([false, true, true])
  frame.remove()
})

it('hands what views ask for to the list, and to nobody outside one', async () => {
  const calls = { requestReadingControl: vi.fn(), scrollToElement: vi.fn(), scrollByWheel: vi.fn(() => true) }
  const results: unknown[][] = []
  function Asking() {
    const near = useRef<HTMLElement>(null)
    const boundary = useScrollRuntimeBoundary()
    const keepReader = useRequestScrollReadingControl(near)
    const show = useScrollRuntimeNavigation()
    const ask = () => {
      keepReader()
      const nested = document.querySelector<HTMLElement>('#nested p')!
      results.push([
        boundary.notifyWheelIntent(1),
        boundary.scrollByWheel(5),
        show(near.current!, 'center'),
        show(nested, 'start'),
      ])
    }
    return (
      <>
        <button ref={near as RefObject<HTMLButtonElement | null>} onClick={ask}>
          Ask
        </button>
        <div id="nested" style={{ height: 50, overflow: 'auto' }}>
          <p style={{ height: 90 }} />
        </div>
      </>
    )
  }
  function List(ownership: Partial<ScrollOwnership>) {
    const container = useRef<HTMLDivElement>(null)
    return (
      <ScrollOwnershipProvider scrollContainerRef={container} {...ownership}>
        <div ref={container} style={{ height: 200, overflow: 'auto' }}>
          <Asking />
          <p style={{ height: 900 }} />
        </div>
      </ScrollOwnershipProvider>
    )
  }
  const screen = await render(<List {...calls} />)
  await page.getByRole('button').click()
  await screen.rerender(<Asking />)
  await page.getByRole('button').click()
  expect(results).toEqual([
    [false, true, true, false],
    [false, false, false, false],
  ])
  expect(calls.requestReadingControl).toHaveBeenCalledOnce()
  expect(calls.scrollToElement).toHaveBeenCalledOnce()
})

it('gives a preview the wheel only when the pointer rests on it', async () => {
  let isActive: Readonly<RefObject<boolean>>
  function Preview() {
    const viewport = useRef<HTMLDivElement>(null)
    isActive = useDelayedScrollActivation(viewport)
    return <div ref={viewport} data-testid="preview" style={{ height: 50 }} />
  }
  await render(
    <>
      <button>Elsewhere</button>
      <Preview />
    </>,
  )
  stopClock()
  const preview = page.getByTestId('preview')
  await page.getByRole('button').hover()
  expect(isActive!.current).toBe(true)
  await preview.hover()
  await vi.waitFor(() => expect(isActive!.current).toBe(false))
  vi.advanceTimersByTime(400)
  expect(isActive.current).toBe(true)
  await page.getByRole('button').hover()
  await vi.waitFor(() => expect(isActive!.current).toBe(false))
})
