import { useState } from 'react'
import { expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'

import { DescriptionSwitch, EditableNumber, type EditableNumberProps, SegmentedControl } from '..'
import { renderUi } from '../testing'
import { normalizeNumber, toInputValue } from './EditableNumber'

it.each([
  [' - ', {}, null],
  ['-.', {}, null],
  ['five', {}, null],
  ['Infinity', {}, null],
  ['12.346', { precision: 2 }, 12.35],
  ['1.005', { precision: 2 }, 1.01],
  ['12.346', { precision: 2, max: 10 }, 10],
  ['-5', { min: 0 }, 0],
  ['0,7', {}, 0.7],
  ['128,000', {}, 128_000],
  ['4.096', { precision: 0 }, 4096],
  ['4 096', { precision: 0 }, 4096],
  ['1.250,5', {}, 1250.5],
  ['1,250.5', {}, 1250.5],
  ['１２．５', {}, 12.5],
])('reads "%s" within %o as %s', (text, bounds, number) => {
  expect(normalizeNumber(text, bounds)).toBe(number)
})

it('writes numbers with their decimals', () => {
  expect([toInputValue(null), toInputValue(5, 2), toInputValue(3, 0), toInputValue(0.5)]).toEqual([
    '',
    '5.00',
    '3',
    '0.5',
  ])
})

function Minutes({ log, ...rest }: { log: string[] } & EditableNumberProps) {
  const [value, setValue] = useState<number | null>(10)
  return (
    <EditableNumber
      {...rest}
      aria-label="Minutes"
      value={value}
      onChange={(next) => {
        log.push(String(next))
        setValue(next)
      }}
      onBlur={() => log.push(`blur ${value}`)}
    />
  )
}
const minutes = page.getByRole('spinbutton', { name: 'Minutes' })

it('reports every number while it is typed, and the last one before it is left', async () => {
  const log: string[] = []
  await renderUi(<Minutes log={log} min={0} max={120} step={5} />)
  await minutes.fill('')
  await userEvent.keyboard('-')
  await userEvent.keyboard('{Backspace}45')
  await userEvent.keyboard('{ArrowUp}{Tab}')
  expect(log).toEqual(['null', '4', '45', '50', 'blur 50'])
  await expect.element(minutes).toHaveValue('50')
})

it('reports once when it is left, and takes back what is no number', async () => {
  const log: string[] = []
  await renderUi(<Minutes log={log} min={1} max={1440} precision={0} changeOnBlur />)
  await minutes.fill('9000')
  expect(log).toEqual([])
  await userEvent.keyboard('{Enter}')
  expect(log).toEqual(['1440'])
  await minutes.fill('soon')
  await userEvent.keyboard('{Tab}')
  expect(log).toEqual(['1440', 'blur 1440'])
  await expect.element(minutes).toHaveValue('1440')
})

it('chooses one segment, and only another one', async () => {
  const onValueChange = vi.fn()
  const modes = [
    { value: 'light', label: 'Light' },
    { value: 'dark', label: 'Dark' },
    { value: 'none', label: 'None', disabled: true },
  ]
  const screen = await renderUi(<SegmentedControl options={modes} onValueChange={onValueChange} />)
  const segment = (name: string) => screen.getByRole('radio', { name })
  await expect.element(segment('Light')).toBeChecked()
  await segment('Light').click()
  await segment('None').click({ force: true })
  await segment('Dark').click()
  expect(onValueChange.mock.calls).toEqual([['dark']])
  await expect.element(segment('Dark')).toBeChecked()
  await userEvent.keyboard('{ArrowRight}')
  await expect.element(segment('Light')).toBeChecked()
  await userEvent.keyboard('{ArrowLeft}')
  await expect.element(segment('Dark')).toHaveFocus()
  onValueChange.mockClear()

  await screen.rerender(<SegmentedControl options={modes} value="light" onValueChange={onValueChange} />)
  await segment('Dark').click()
  expect(onValueChange).toHaveBeenCalledOnce()
  await expect.element(segment('Light')).toBeChecked()
})

it('switches by a press on its description, also while it looks busy', async () => {
  const onCheckedChange = vi.fn()
  await renderUi(
    <DescriptionSwitch
      label="Start"
      description="With the system"
      loading
      onCheckedChange={onCheckedChange}
    />,
  )
  await page.getByText('With the system').click()
  expect(onCheckedChange).toHaveBeenCalledExactlyOnceWith(true)
})
