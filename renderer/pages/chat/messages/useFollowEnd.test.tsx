import { useRef } from 'react'
import { expect, it, vi } from 'vitest'
import { render } from 'vitest-browser-react'

import { useFollowEnd } from './useFollowEnd'

function Growing({ height }: { height: number }) {
  const scroller = useRef<HTMLDivElement>(null)
  const { isAway, goToEnd, onScroll } = useFollowEnd(scroller)
  return (
    <>
      <div ref={scroller} data-testid="list" style={{ height: 100, overflowY: 'scroll' }} onScroll={onScroll}>
        <div style={{ height }} />
      </div>
      {isAway && <button onClick={goToEnd}>To the end</button>}
    </>
  )
}

it('follows what is added until the reader scrolls up, and again from the end on', async () => {
  const screen = await render(<Growing height={500} />)
  const list = screen.getByTestId('list').element()
  const rest = () => list.scrollHeight - list.scrollTop - list.clientHeight
  expect(rest()).toBe(0)
  await screen.rerender(<Growing height={900} />)
  await vi.waitFor(() => expect(rest()).toBe(0))

  list.scrollBy({ top: -200 })
  await screen.getByText('To the end').click({ trial: true })
  await screen.rerender(<Growing height={1000} />)
  await new Promise((resolve) => setTimeout(resolve, 100))
  expect(rest()).toBe(300)

  await screen.getByText('To the end').click()
  await screen.rerender(<Growing height={1200} />)
  await vi.waitFor(() => expect(rest()).toBe(0))
  expect(screen.getByText('To the end').query()).toBeNull()
})
