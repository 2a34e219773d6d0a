import { Activity, createRef, useState } from 'react'
import { expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'

import { DynamicVirtualList, Scrollbar, type VirtualListHandle } from '..'
import { renderUi, stopClock } from '../testing'

const rows = Array.from({ length: 20_000 }, (_, index) => index)
const isHeader = (index: number) => index % 100 === 0
const list = createRef<VirtualListHandle>()

function Rows() {
  return (
    <DynamicVirtualList
      ref={list}
      list={rows}
      size={400}
      estimateSize={() => 30}
      isSticky={isHeader}
      header={<h2 style={{ height: 50 }}>Everything</h2>}
    >
      {(row) => (
        // Every third row is higher than it was taken for.
        <div tabIndex={-1} style={{ height: row % 3 === 0 ? 44 : 30 }}>
          {isHeader(row) ? `Group ${row}` : `Row ${row}`}
        </div>
      )}
    </DynamicVirtualList>
  )
}

it('draws no more of 20,000 rows than are seen', async () => {
  await renderUi(<Rows />)
  const box = list.current!.scrollElement!
  for (const top of [0, 400, 5000, 300_000]) {
    box.scrollTop = top
    await vi.waitFor(() => expect(list.current!.findItemIndex(top + 200)).toBeGreaterThan(top / 50 - 1))
    await new Promise(requestAnimationFrame)
    expect(page.getByText(/^(Row|Group) /).all().length).toBeLessThan(40)
  }
})

it('goes to a row, and keeps the title of its group at the top', async () => {
  await renderUi(<Rows />)
  list.current!.scrollToIndex(12_345, { align: 'center' })
  await expect.element(page.getByText('Row 12345')).toBeInViewport()
  const title = page.getByText('Group 12300')
  await expect.element(title).toBeInViewport()
  const box = list.current!.scrollElement!
  expect(title.element().getBoundingClientRect().top).toBeCloseTo(box.getBoundingClientRect().top, 0)
  expect(list.current!.findItemIndex(list.current!.getItemOffset(12_345) + 5)).toBe(12_345)
  list.current!.focusRow(7001)
  await expect.element(page.getByText('Row 7001')).toHaveFocus()
})

it('stands where it stood when its tab comes back', async () => {
  function Tab() {
    const [isShown, setIsShown] = useState(true)
    return (
      <>
        <button onClick={() => setIsShown(!isShown)}>Toggle</button>
        <Activity mode={isShown ? 'visible' : 'hidden'}>
          <Rows />
        </Activity>
      </>
    )
  }
  await renderUi(<Tab />)
  list.current!.scrollToIndex(5000, { align: 'start' })
  await expect.element(page.getByText('Group 5000')).toBeInViewport()
  const toggle = page.getByRole('button', { name: 'Toggle' })
  await toggle.click()
  await expect.element(page.getByText('Row 5003')).not.toBeVisible()
  await toggle.click()
  await expect.element(page.getByText('Row 5003')).toBeInViewport()
  list.current!.scrollElement!.scrollTop += 3000
  await expect.element(page.getByText('Row 5003')).not.toBeInTheDocument()
})

it('shows the bar while one scrolls and for a moment after', async () => {
  let scrolls = 0
  const screen = await renderUi(
    <Scrollbar
      data-testid="box"
      style={{ height: 100, scrollbarColor: 'red red' }}
      onScroll={() => (scrolls += 1)}
    >
      <div style={{ height: 900 }} />
    </Scrollbar>,
  )
  const box = screen.getByTestId('box')
  await expect.element(box).toHaveAttribute('data-scrolling', 'false')
  stopClock()
  box.element().scrollTop = 200
  await expect.element(box).toHaveAttribute('data-scrolling', 'true')
  vi.advanceTimersByTime(1500)
  await expect.element(box).toHaveAttribute('data-scrolling', 'false')
  expect(scrolls).toBe(1)
  expect((box.element() as HTMLElement).style.scrollbarColor).toBe('transparent transparent')
})
