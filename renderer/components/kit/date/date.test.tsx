import { useState } from 'react'
import { expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'

import { CalendarDropdown, DateTimePicker } from '..'
import { renderUi } from '../testing'

const onChange = vi.fn<(value: string) => void>()

function Due({ start }: { start: string }) {
  const [value, setValue] = useState(start)
  return (
    <DateTimePicker
      aria-label="Due"
      value={value}
      onChange={(next) => {
        setValue(next)
        onChange(next)
      }}
    />
  )
}

const local = (...parts: [number, number, number, number, number]) => new Date(...parts).toISOString()
const day = (name: RegExp) => page.getByRole('button', { name })

it('takes a date and a time by keyboard alone', async () => {
  const onSubmit = vi.fn()
  await renderUi(
    <form onSubmit={onSubmit}>
      <Due start={local(2026, 2, 14, 9, 30)} />
    </form>,
  )
  await userEvent.keyboard('{Tab}{Enter}')
  await expect.element(day(/March 14/)).toHaveFocus()

  await userEvent.keyboard('{ArrowRight}{ArrowDown}')
  await expect.element(day(/March 22/)).toHaveFocus()
  await userEvent.keyboard('{PageDown}')
  await expect.element(day(/April 22/)).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  expect(onChange).toHaveBeenLastCalledWith(local(2026, 3, 22, 9, 30))

  // Each digit pushes the ones before it out, so that nothing has to be deleted first.
  await userEvent.keyboard('{Tab}17{Tab}5{Enter}')
  expect(onChange).toHaveBeenLastCalledWith(local(2026, 3, 22, 17, 5))
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  await expect.element(page.getByRole('button', { name: /Due/ })).toHaveFocus()
  expect(onSubmit).not.toHaveBeenCalled()
})

it('begins without a date, and can go back to none', async () => {
  await renderUi(<Due start="" />)
  const field = page.getByRole('button', { name: /Due/ })
  await field.click()
  await page.getByRole('gridcell', { selected: false }).getByRole('button').nth(10).click()
  expect(new Date(onChange.mock.lastCall![0]).getMinutes()).toBe(0)
  await page.getByRole('button', { name: 'Clear' }).click()
  expect(onChange).toHaveBeenLastCalledWith('')
})

it('hands a chosen month to the calendar as a select element would', async () => {
  let month = ''
  await renderUi(
    <CalendarDropdown
      aria-label="Month"
      value={2}
      onChange={(event) => (month = event.target.value)}
      options={[
        { value: 2, label: 'March', disabled: false },
        { value: 3, label: 'April', disabled: false },
      ]}
    />,
  )
  await page.getByRole('combobox', { name: 'Month' }).click()
  await page.getByRole('option', { name: 'April' }).click()
  expect(month).toBe('3')
})
