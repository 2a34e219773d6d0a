import { useState } from 'react'
import { expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'

import { DataTable, type DataTableColumn, type DataTableSelection } from '..'
import { renderUi } from '../testing'

interface Backup {
  id: number
  name: string
  size: number
}
const data: Backup[] = [
  { id: 1, name: 'March', size: 90 },
  { id: 2, name: 'April', size: 1200 },
  { id: 3, name: 'May', size: 300 },
]
const columns: DataTableColumn<Backup>[] = [
  { accessorKey: 'name', header: 'Name' },
  { accessorKey: 'size', header: 'Size', meta: { align: 'right', width: 120 } },
]

const onChange = vi.fn()
function Backups({ start = [], ...selection }: DataTableSelection<Backup> & { start?: (string | number)[] }) {
  const [keys, setKeys] = useState(start)
  return (
    <DataTable
      // Made anew with every drawing, as pages do.
      columns={[...columns]}
      data={[...data]}
      rowKey="id"
      selection={{
        ...selection,
        selectedRowKeys: keys,
        onChange: (next, records) => {
          setKeys(next)
          onChange(next, records)
        },
      }}
    />
  )
}

const names = () =>
  page
    .getByRole('row')
    .all()
    .slice(1)
    .map((row) => row.element().querySelectorAll('td')[1]!.textContent)

it('sorts and selects by keyboard', async () => {
  await renderUi(<Backups />)
  const all = page.getByRole('checkbox', { name: 'Select all rows' })
  await userEvent.keyboard('{Tab}{Tab}{Enter}')
  await expect
    .element(page.getByRole('columnheader', { name: 'Name' }))
    .toHaveAttribute('aria-sort', 'ascending')
  expect(names()).toEqual(['April', 'March', 'May'])

  await userEvent.keyboard('{Tab}{Enter}')
  expect(names()).toEqual(['April', 'May', 'March'])

  await userEvent.keyboard('{Tab}{ }')
  expect(onChange).toHaveBeenLastCalledWith([2], [data[1]])
  await expect.element(all).toHaveAttribute('aria-checked', 'mixed')
  await all.click()
  expect(onChange).toHaveBeenLastCalledWith([1, 2, 3], data)
  await all.click()
  expect(onChange).toHaveBeenLastCalledWith([], [])
})

it('chooses all rows up to a press with Shift, but none that is locked', async () => {
  await renderUi(
    <Backups
      getCheckboxProps={({ id }) => (id === 2 ? { disabled: true, ariaLabel: 'In use' } : undefined)}
    />,
  )
  await expect.element(page.getByRole('checkbox', { name: 'In use' })).toBeDisabled()
  const boxes = page.getByRole('checkbox', { name: 'Select row' })
  await boxes.first().click()
  await boxes.last().click({ modifiers: ['Shift'] })
  expect(onChange).toHaveBeenLastCalledWith([1, 3], [data[0], data[2]])
})

it('forgets keys whose record is gone, and takes a text for a number', async () => {
  await renderUi(<Backups start={['1', 99]} />)
  await expect.element(page.getByRole('checkbox', { name: 'Select row' }).first()).toBeChecked()
  await page.getByRole('checkbox', { name: 'Select row' }).last().click()
  expect(onChange).toHaveBeenLastCalledWith([1, 3], [data[0], data[2]])
})

it('chooses one row where only one may be chosen', async () => {
  await renderUi(<Backups type="single" start={[1]} />)
  const rows = page.getByRole('radio')
  await expect.element(rows.first()).toBeChecked()
  await rows.last().click()
  expect(onChange).toHaveBeenLastCalledWith([3], [data[2]])
  await expect.element(rows.first()).not.toBeChecked()
})

it('opens a row by a press, but not by its own controls', async () => {
  const onRowClick = vi.fn()
  await renderUi(
    <DataTable
      columns={columns}
      data={data}
      rowKey="id"
      onRowClick={onRowClick}
      selection={{}}
      renderExpandedRow={({ name }) => `About ${name}`}
    />,
  )
  await page.getByRole('checkbox', { name: 'Select row' }).first().click()
  await page.getByRole('button', { name: 'Expand' }).nth(1).click()
  await expect.element(page.getByText('About April')).toBeVisible()
  expect(onRowClick).not.toHaveBeenCalled()
  await page.getByText('May').click()
  expect(onRowClick).toHaveBeenCalledExactlyOnceWith(data[2], 2)
})
