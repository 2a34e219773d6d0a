import { Activity, useState } from 'react'
import { expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'
import { renderHook } from 'vitest-browser-react'

import { Button, useResizeDrag, useTemporaryValue, useTimer } from '..'
import { renderUi, stopClock } from '../testing'

/** A tab that can be hidden and shown again, as the main window's are. */
function Tab({ children }: { children: React.ReactNode }) {
  const [isShown, setIsShown] = useState(true)
  return (
    <>
      <button onClick={() => setIsShown(!isShown)}>{isShown ? 'Hide' : 'Show'}</button>
      <Activity mode={isShown ? 'visible' : 'hidden'}>{children}</Activity>
    </>
  )
}

function CopyMark() {
  const [isCopied, setIsCopied] = useTemporaryValue(false, 600)
  return <Button onClick={() => setIsCopied(true)}>{isCopied ? 'Copied' : 'Copy'}</Button>
}

it('takes a temporary value back, also when its tab was hidden meanwhile', async () => {
  const screen = await renderUi(
    <Tab>
      <CopyMark />
    </Tab>,
  )
  const press = (name: string) => (screen.getByRole('button', { name }).element() as HTMLElement).click()
  stopClock()
  press('Copy')
  await expect.element(screen.getByText('Copied')).toBeVisible()
  press('Hide')
  await expect.element(screen.getByText('Copied')).not.toBeVisible()
  vi.advanceTimersByTime(700)
  press('Show')
  await expect.element(screen.getByRole('button', { name: 'Copied' })).toBeVisible()
  vi.advanceTimersByTime(700)
  await expect.element(screen.getByRole('button', { name: 'Copy' })).toBeVisible()
})

it('holds one timer a name, and lets it rest while its owner is hidden', async () => {
  const calls: string[] = []
  const { result } = await renderHook(useTimer, { wrapper: Tab })
  const timers = result.current
  stopClock()
  const clearOld = timers.setTimeoutTimer('save', () => calls.push('old'), 20)
  timers.setTimeoutTimer('save', (text: string) => calls.push(text), 20, 'new')
  timers.setIntervalTimer('save', () => calls.push('tick'), 50)
  vi.advanceTimersByTime(60)
  expect(calls).toEqual(['new', 'tick'])

  timers.setTimeoutTimer('save', () => calls.push('never'), 20)
  clearOld()
  timers.setTimeoutTimer('hide', () => calls.push('late'), 100)
  const press = (name: string) => (page.getByText(name).element() as HTMLElement).click()
  press('Hide')
  await expect.element(page.getByText('Show')).toBeVisible()
  vi.advanceTimersByTime(200)
  expect(calls).toHaveLength(2)
  press('Show')
  await expect.element(page.getByText('Hide')).toBeVisible()
  vi.advanceTimersByTime(100)
  expect(calls.slice(2)).toEqual(['tick', 'late', 'tick'])
})

it('resizes while the button is held, and ends once however it ends', async () => {
  const log: string[] = []
  function Grip() {
    const { isResizing, startResizing } = useResizeDrag({
      onMove: (event, stop) => {
        log.push(`move ${event.clientX}`)
        if (event.clientX < 50) stop()
      },
      onEnd: () => log.push('end'),
    })
    return (
      <div role="separator" onPointerDown={startResizing} className="h-20 w-2">
        {String(isResizing)}
        <iframe title="A page" />
      </div>
    )
  }
  const screen = await renderUi(<Grip />)
  const grip = screen.getByRole('separator')
  const press = () =>
    grip.element().dispatchEvent(new PointerEvent('pointerdown', { bubbles: true, cancelable: true }))
  const move = (clientX: number) =>
    document.body.dispatchEvent(new PointerEvent('pointermove', { bubbles: true, clientX }))

  press()
  await expect.element(grip).toHaveTextContent('true')
  expect(document.body.style.cursor).toBe('col-resize')
  const frameTakes = () => getComputedStyle(screen.getByTitle('A page').element()).pointerEvents
  expect(frameTakes()).toBe('none')
  move(120)
  press()
  move(90)
  window.dispatchEvent(new Event('blur'))
  move(80)
  press()
  move(40)
  move(30)
  expect(log).toEqual(['move 120', 'end', 'move 90', 'end', 'move 40', 'end'])
  expect(document.body.style.cursor).toBe('')
  expect(frameTakes()).toBe('auto')
  await expect.element(grip).toHaveTextContent('false')
})
