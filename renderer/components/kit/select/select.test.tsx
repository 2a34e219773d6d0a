import { useState } from 'react'
import { expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'

import {
  getWheelDeltaY,
  ScrollContainer,
  Select,
  SelectContent,
  SelectDropdown,
  SelectItem,
  SelectTrigger,
  SelectValue,
} from '..'
import { renderUi } from '../testing'

it('is chosen from by keyboard alone', async () => {
  const onValueChange = vi.fn()
  await renderUi(
    <Select defaultValue="a" onValueChange={onValueChange}>
      <SelectTrigger aria-label="Mode">
        <SelectValue />
      </SelectTrigger>
      <SelectContent>
        <SelectItem value="a">Ask</SelectItem>
        <SelectItem value="b" disabled>
          Never
        </SelectItem>
        <SelectItem value="c">Always</SelectItem>
      </SelectContent>
    </Select>,
  )
  const trigger = page.getByRole('combobox', { name: 'Mode' })
  expect(trigger.element().dataset.size).toBe('default')
  await userEvent.keyboard('{Tab}{Enter}')
  await expect.element(page.getByRole('option', { name: 'Ask' })).toHaveFocus()
  await userEvent.keyboard('{ArrowDown}')
  await expect.element(page.getByRole('option', { name: 'Always' })).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  expect(onValueChange).toHaveBeenCalledExactlyOnceWith('c')
  await expect.element(trigger).toHaveTextContent('Always')
  await expect.element(trigger).toHaveFocus()
})

it('finds its way through thousands of records', async () => {
  const items = Array.from({ length: 2000 }, (_, index) => ({ id: `row-${index}`, name: `Row ${index}` }))
  function Rows() {
    const [id, setId] = useState<string | null>('row-1500')
    return (
      <SelectDropdown
        items={items}
        selectedId={id}
        onSelect={setId}
        renderSelected={(item) => item.name}
        renderItem={(item) => item.name}
      />
    )
  }
  await renderUi(<Rows />)
  const field = page.getByRole('button', { name: 'Row 1500' })
  await field.click()
  await expect.element(page.getByRole('option', { name: 'Row 1500' })).toBeInViewport()
  expect(page.getByRole('option').all().length).toBeLessThan(40)
  await userEvent.keyboard('{ArrowDown}{ArrowDown}{Enter}')
  await expect.element(page.getByRole('button', { name: 'Row 1502' })).toHaveFocus()
})

it('counts a wheel turn in pixels', async () => {
  const turn = (deltaY: number, deltaMode: number) => new WheelEvent('wheel', { deltaY, deltaMode })
  const screen = await renderUi(<div data-testid="box" style={{ height: 200 }} />)
  const box = screen.getByTestId('box').element() as HTMLElement
  expect([0, 1, 2].map((mode) => getWheelDeltaY(turn(3, mode), box))).toEqual([3, 48, 600])
})

it('scrolls by the wheel itself, to its end and no further, and leaves the wheel alone when all fits', async () => {
  const screen = await renderUi(
    <>
      <ScrollContainer maxHeight={100} data-testid="long">
        <div style={{ height: 300 }} />
      </ScrollContainer>
      <ScrollContainer maxHeight={100} data-testid="short">
        <div style={{ height: 50 }} />
      </ScrollContainer>
    </>,
  )
  const turn = (testId: string, deltaY: number) => {
    const event = new WheelEvent('wheel', { deltaY, bubbles: true, cancelable: true })
    screen.getByTestId(testId).element().dispatchEvent(event)
    return event.defaultPrevented
  }
  expect([turn('long', 40), turn('long', 4000), turn('long', 40), turn('short', 40)]).toEqual([
    true,
    true,
    true,
    false,
  ])
  expect(screen.getByTestId('long').element().scrollTop).toBe(200)
})
