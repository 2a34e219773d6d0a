import { type ReactNode, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { expect, it, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { page, userEvent } from 'vitest/browser'

import type { ListViewport, ReadingPlace } from './ListViewport'
import { useListViewport } from './useListViewport'

const VIEW_HEIGHT = 600
const frame = () => new Promise((resolve) => requestAnimationFrame(resolve))

/** Every height from 40 to 1,000 pixels, the same one each time. */
const heightOf = (number: number) => 40 + ((number * 7919) % 960)

let viewport: ListViewport
const places = new Map<string, ReadingPlace | undefined>()

interface ListProps {
  first?: number
  count: number
  id?: string
  children?: (number: number) => ReactNode
}

function List({ first = 0, count, id = 'list', children }: ListProps) {
  const scroller = useRef<HTMLDivElement>(null)
  const content = useRef<HTMLDivElement>(null)
  const keys = useMemo(() => Array.from({ length: count }, (_, index) => `${first + index}`), [first, count])
  const list = useListViewport({
    scroller,
    content,
    keys,
    guessHeight: () => 200,
    findPlace: () => places.get(id),
    keepPlace: (place) => void places.set(id, place),
    onMove: () => {},
    readText: (from, to) => keys.slice(from, to + 1).join(),
  })
  useLayoutEffect(() => void (viewport = list.viewport))
  return (
    <>
      <div
        ref={scroller}
        data-testid="list"
        style={{ height: VIEW_HEIGHT, overflowY: 'scroll' }}
        tabIndex={-1}
      >
        <div ref={content}>
          {list.segments.map((segment) =>
            'space' in segment ? (
              <div key={segment.key} style={{ height: segment.space, overflowAnchor: 'none' }} />
            ) : (
              <div key={segment.key} data-message-key={segment.key}>
                {children?.(Number(segment.key)) ?? (
                  <p style={{ margin: 0, height: heightOf(Number(segment.key)) }}>{`Row ${segment.key}`}</p>
                )}
              </div>
            ),
          )}
        </div>
      </div>
      {list.isAway && (
        <button ref={list.viewport.passWheelOn} onClick={viewport.goToEnd}>
          To the end
        </button>
      )}
    </>
  )
}

const list = () => page.getByTestId('list').element() as HTMLElement
const rows = () => [...list().querySelectorAll<HTMLElement>('[data-message-key]')]
const rowOf = (key: number) => list().querySelector<HTMLElement>(`[data-message-key="${key}"]`)!
const topOf = (element: Element) => element.getBoundingClientRect().top - list().getBoundingClientRect().top
const rest = () => list().scrollHeight - list().scrollTop - list().clientHeight
/** The row at the upper edge. */
const reading = () => rows().find((row) => topOf(row) + row.offsetHeight > 0)!

/** Whether rows fill the view, without a gap. */
function isCovered(): boolean {
  const seen = rows().filter((row) => topOf(row) < VIEW_HEIGHT && topOf(row) + row.offsetHeight > 0)
  return topOf(seen[0]!) <= 0 && topOf(seen.at(-1)!) + seen.at(-1)!.offsetHeight >= VIEW_HEIGHT - 1
}

/** Turns the wheel and waits until nothing moves any more. */
async function turnWheel(y: number, times = 1): Promise<void> {
  await page.getByTestId('list').wheel({ delta: { y }, times })
  let top: number
  do {
    top = list().scrollTop
    for (let count = 0; count < 5; count++) await frame()
  } while (list().scrollTop !== top)
}

it('draws a few of 10,000 rows, and moves the text by what the wheel asks while it goes up', async () => {
  await render(<List count={10_000} />)
  expect(rest()).toBeLessThanOrEqual(1)
  expect(isCovered()).toBe(true)
  for (let round = 0; round < 12; round++) {
    const row = reading()
    const before = topOf(row)
    await turnWheel(-300)
    expect(Math.abs(topOf(row) - before - 300)).toBeLessThan(2)
    expect(isCovered()).toBe(true)
  }
  expect(rows().length).toBeLessThan(40)
})

it('keeps the line that is read when rows come above it, also at the very start', async () => {
  const screen = await render(<List first={1000} count={100} />)
  await turnWheel(-2000)
  let row = reading()
  let before = topOf(row)
  await screen.rerender(<List first={900} count={200} />)
  await frame()
  expect(topOf(row)).toBeCloseTo(before, 0)

  list().scrollTop = 0
  await frame()
  row = reading()
  before = topOf(row)
  expect(row.dataset['messageKey']).toBe('900')
  await screen.rerender(<List first={800} count={300} />)
  await frame()
  expect(topOf(row)).toBeCloseTo(before, 0)
})

it('stays at the row that was looked for when many come above it, and goes to the very start with who asks for it', async () => {
  const screen = await render(<List first={1000} count={100} />)
  viewport.scrollToKey('1000')
  await frame()
  await screen.rerender(<List first={900} count={200} />)
  for (let count = 0; count < 5; count++) await frame()
  expect(reading().dataset['messageKey']).toBe('1000')

  list().focus()
  await userEvent.keyboard('{Home}')
  await expect.poll(() => reading().dataset['messageKey']).toBe('900')
  await screen.rerender(<List first={700} count={400} />)
  await expect.poll(() => reading().dataset['messageKey']).toBe('700')
})

it('follows what is added until the reader turns the wheel up, and again from the end on', async () => {
  const screen = await render(<List count={100} />)
  await screen.rerender(<List count={103} />)
  await frame()
  expect(rest()).toBeLessThanOrEqual(1)
  expect(page.getByText('To the end').query()).toBeNull()

  await turnWheel(-200)
  const button = page.getByText('To the end')
  await expect.element(button).toBeVisible()
  const { scrollTop } = list()
  await button.wheel({ delta: { y: -100 } })
  await vi.waitFor(() => expect(list().scrollTop).toBe(scrollTop - 100))
  const row = reading()
  const before = topOf(row)
  await screen.rerender(<List count={110} />)
  await frame()
  expect(topOf(row)).toBe(before)

  await page.getByText('To the end').click()
  expect(rest()).toBeLessThanOrEqual(1)
  await screen.rerender(<List count={120} />)
  await frame()
  expect(rest()).toBeLessThanOrEqual(1)
})

it('lets go of the end when the list grows before the event of a scroll has come', async () => {
  places.clear()
  const screen = await render(<List count={100} />)
  await frame()
  list().scrollTop -= 500
  const top = list().scrollTop
  await screen.rerender(<List count={103} />)
  await frame()
  expect(list().scrollTop).toBe(top)
})

function Growing({ name }: { name: string }) {
  const [isOpen, setIsOpen] = useState(false)
  return (
    <>
      <div style={{ height: isOpen ? 900 : 100 }}>{name}</div>
      <button onClick={() => setIsOpen(!isOpen)}>Turn {name}</button>
      <p style={{ margin: 0, height: 500 }}>After {name}</p>
    </>
  )
}

it('keeps the text in place when something above it grows and shrinks', async () => {
  await render(<List count={100}>{(number) => <Growing name={`${number}`} />}</List>)
  viewport.scrollToKey('50')
  await frame()
  list().scrollTop += 200
  await frame()
  const text = page.getByText('After 50').element()
  const button = page.getByRole('button', { name: 'Turn 50', exact: true }).element() as HTMLElement
  for (let round = 0; round < 2; round++) {
    const before = topOf(text)
    button.click()
    await frame()
    await frame()
    expect(topOf(text)).toBeCloseTo(before, 0)
  }
})

function Tall({ name }: { name: string }) {
  const [isOpen, setIsOpen] = useState(true)
  return (
    <div>
      {isOpen && (
        <section>
          <p style={{ margin: 0, height: 2500 }}>All of {name}</p>
          <button onClick={() => setIsOpen(false)}>Close {name}</button>
        </section>
      )}
      <p style={{ margin: 0, height: 700 }}>After {name}</p>
    </div>
  )
}

it('keeps the text after a tall view that is closed at its foot, and while the padding changes', async () => {
  places.clear()
  await render(<List count={100}>{(number) => <Tall name={`${number}`} />}</List>)
  viewport.scrollToKey('50')
  await frame()
  list().scrollTop += 2300
  await frame()
  await frame()
  const text = page.getByText('After 50').element()
  let before = topOf(text)
  ;(page.getByRole('button', { name: 'Close 50', exact: true }).element() as HTMLElement).click()
  await frame()
  await frame()
  expect(topOf(text)).toBeCloseTo(before, 0)

  // Where the padding changes, the browser holds nothing.
  const above = rows().find((row) => topOf(row) < 0)!
  before = topOf(text)
  list().style.padding = '0 30px'
  above.style.paddingTop = '400px'
  await frame()
  await frame()
  expect(topOf(text)).toBeCloseTo(before, 0)
})

it('brings readers back to the place where they left, and shows far rows where they are asked for', async () => {
  const first = await render(<List count={5000} />)
  viewport.scrollToKey('1234')
  await frame()
  expect(topOf(rowOf(1234))).toBeCloseTo(0, 0)
  expect(isCovered()).toBe(true)
  list().scrollTop += 30
  await frame()
  const before = { key: reading().dataset['messageKey'], top: topOf(reading()) }
  await first.unmount()

  await render(<List first={-500} count={6000} />)
  expect(reading().dataset['messageKey']).toBe(before.key)
  expect(topOf(reading())).toBeCloseTo(before.top, 0)
  viewport.scrollToKey('4999', 'end')
  await frame()
  expect(topOf(rowOf(4999)) + rowOf(4999).offsetHeight).toBeCloseTo(VIEW_HEIGHT, 0)
  expect(viewport.scrollToKey('gone')).toBe(false)
})

/** Of which the browser lays out what is near the view, and guesses the rest. */
const Long = ({ name }: { name: string }) =>
  [0, 1, 2, 3].map((stretch) => (
    <div key={stretch} style={{ contentVisibility: 'auto', containIntrinsicBlockSize: 'auto 300px' }}>
      {Array.from({ length: 20 }, (_, at) => (
        <p key={at} style={{ margin: 0, height: 100 }}>{`${name}, ${stretch * 20 + at}`}</p>
      ))}
    </div>
  ))

it('finds a line of a long row, and brings readers back to it', async () => {
  places.clear()
  const draw = () => render(<List count={5}>{(number) => <Long name={`${number}`} />}</List>)
  const line = () => page.getByText('2, 50', { exact: true }).element()
  const screen = await draw()
  viewport.drawKey('2')
  viewport.scrollToElement(line(), 'start', false)
  await frame()
  expect(topOf(line())).toBeCloseTo(0, 0)
  list().scrollTop += 30
  await frame()
  const before = topOf(line())
  await screen.unmount()

  await draw()
  for (let count = 0; count < 3; count++) await frame()
  expect(topOf(line())).toBeCloseTo(before, 0)
})

it('keeps what has the focus, and copies all that was selected', async () => {
  places.clear()
  await render(
    <List count={300}>{(number) => <textarea aria-label={`${number}`} style={{ height: 300 }} />}</List>,
  )
  await page.getByLabelText('298').click()
  await userEvent.keyboard('A draft')
  viewport.scrollToKey('5')
  await frame()
  expect(rows().length).toBeLessThan(30)
  await expect.element(page.getByLabelText('298')).toHaveValue('A draft')
})

it('copies all that was selected, though most of it is no longer drawn', async () => {
  places.clear()
  await render(<List count={300} />)
  viewport.scrollToKey('10')
  await frame()
  const selection = getSelection()!
  selection.setBaseAndExtent(rowOf(10).querySelector('p')!.firstChild!, 0, rowOf(10).querySelector('p')!, 1)
  viewport.scrollToKey('60')
  await frame()
  selection.extend(rowOf(60).querySelector('p')!, 1)
  expect(rowOf(30)).toBeNull()
  const copied = vi.fn()
  document.addEventListener('copy', () => copied(getSelection()!.toString()), { once: true })
  await userEvent.copy()
  const rowsCopied = (copied.mock.calls[0]![0] as string).trim().split(/\n+/)
  expect(rowsCopied).toEqual(Array.from({ length: 51 }, (_, index) => `Row ${10 + index}`))

  selection.selectAllChildren(list())
  document.addEventListener('copy', () => copied(getSelection()!.toString()), { once: true })
  await userEvent.copy()
  expect((copied.mock.calls[1]![0] as string).trim().split(/\n+/)).toHaveLength(300)
})
