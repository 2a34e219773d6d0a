import { read, utils } from '@e965/xlsx'
import { expect, it } from 'vitest'

import { buildSpreadsheet } from './spreadsheet'

async function readBack(rows: string[][]) {
  const { Sheets, SheetNames } = read(await buildSpreadsheet(rows), { cellNF: true })
  return Sheets[SheetNames[0]!]!
}

it('keeps texts as they are', async () => {
  const rows = [
    ['Name', '=1+1'],
    ['007', '3-1'],
    ['40702810900000012345', '31.02.2026'],
    ['05/12/2026', '1.12.26'],
    ['+48 601 234 567', '+49 171 234 567'],
    ['Strengths\n• Local', 'a'],
  ]
  const sheet = await readBack(rows)
  expect(sheet['B1']).toMatchObject({ t: 's', v: '=1+1' })
  expect(utils.sheet_to_json(sheet, { header: 1 })).toEqual(rows)
})

it.each([
  [
    ['12.5', '1,234', '1,234,567.80', '−3', '$1,200', '5%', '1 000'],
    [12.5, 1234, 1234567.8, -3, 1200, 0.05, 1000],
  ],
  [
    ['0,5', '1 234 567,89', '+4,3', '1.234', '120\u00A0000,00 ₽', '−5,9 %', '60.01'],
    [0.5, 1234567.89, 4.3, 1234, 120000, -0.059, '60.01'],
  ],
  [
    ['$0{,}5$', '$-12$', '$v = \\frac{a}{b}$', '2,75'],
    [0.5, -12, 'v = a/b', 2.75],
  ],
  [
    ['1.3.2026', '28.02.2026', '2026-03-01'],
    ['2026-03-01', '2026-02-28', '2026-03-01'].map((day) => new Date(day)),
  ],
  [
    ['1,25e-2', '−6,022E+23', '1e5', '1.5e3'],
    [0.0125, -6.022e23, '1e5', '1.5e3'],
  ],
  // The currency does.
  [
    ['¥0', '¥1,200', '12,000円', '¥１，５００', '－￥3,480'],
    [0, 1200, 12000, 1500, -3480],
  ],
  [
    ['1.200 €', '85 €', '1,759 €'],
    [1200, 85, 1.759],
  ],
  // Nothing says which sign is which.
  [
    ['1.234', '1,234', '12'],
    ['1.234', '1,234', 12],
  ],
])('makes numbers and days of %j, as the table writes them', async (row, values) => {
  expect(utils.sheet_to_json(await readBack([row]), { header: 1 })).toEqual([values])
})

it('shows numbers as they were written', async () => {
  const written = ['1,234.50', '+4.3', '12.50 €', '4.3%']
  const sheet = await readBack([written])
  expect(utils.sheet_to_json(sheet, { header: 1, raw: false })).toEqual([written])
})
