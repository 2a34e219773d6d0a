import { useRef } from 'react'
import { expect, it, vi } from 'vitest'
import { render } from 'vitest-browser-react'

import { useFollowEnd } from './useFollowEnd'

function Growing({ height, groups = 0 }: { height: number; groups?: number }) {
  const scroller = useRef<HTMLDivElement>(null)
  const { isAway, goToEnd, onScroll } = useFollowEnd(scroller, 'topic')
  return (
    <>
      <div ref={scroller} data-testid="list" style={{ height: 100, overflowY: 'scroll' }} onScroll={onScroll}>
        <div style={{ height }}>
          {Array.from({ length: groups }, (_, index) => (
            <div key={index} data-message-key={index} style={{ height: height / groups }} />
          ))}
        </div>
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

it('brings readers back to the place where they left a topic', async () => {
  const open = async (height: number) => {
    const screen = await render(<Growing height={height} groups={10} />)
    return { ...screen, list: screen.getByTestId('list').element() }
  }
  const first = await open(1000)
  first.list.scrollTo({ top: 430 })
  await first.getByText('To the end').click({ trial: true })
  await first.unmount()

  // Its groups have grown meanwhile.
  const second = await open(2000)
  expect(second.list.scrollTop).toBe(830)
  await second.getByText('To the end').click()
  await second.unmount()
  expect((await open(3000)).list.scrollTop).toBe(2900)
})

it('shows no way to the end when what was read is gone and the rest fits', async () => {
  const first = await render(<Growing height={1000} groups={10} />)
  first.getByTestId('list').element().scrollTo({ top: 430 })
  await expect.element(first.getByText('To the end')).toBeVisible()
  await first.unmount()

  const second = await render(<Growing height={50} />)
  expect(second.getByText('To the end').query()).toBeNull()
})
