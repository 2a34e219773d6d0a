import { read, utils } from '@e965/xlsx'
import { expect, it } from 'vitest'

import { buildSpreadsheet } from './spreadsheet'

async function readBack(rows: string[][], language = 'en-US') {
  const { Sheets, SheetNames } = read(await buildSpreadsheet({ rows, language }), { cellNF: true })
  return Sheets[SheetNames[0]!]!
}

it('keeps texts as they are', async () => {
  const rows = [
    ['Name', '=1+1'],
    ['007', '3-1'],
    ['40702810900000012345', '31.02.2026'],
    ['1,234', '$1.20'],
    ['Strengths\n• Local', 'a'],
  ]
  const sheet = await readBack(rows)
  expect(sheet['B1']).toMatchObject({ t: 's', v: '=1+1' })
  expect(utils.sheet_to_json(sheet, { header: 1 })).toEqual(rows)
})

it.each([
  ['en-US', ['12', '4.50', '−3', '1,5'], [12, 4.5, -3, '1,5']],
  ['de-DE', ['12', '4,50', '-3', '1.759'], [12, 4.5, -3, '1.759']],
])('makes numbers of those that the language %s writes so', async (language, row, values) => {
  const sheet = await readBack([row], language)
  expect(utils.sheet_to_json(sheet, { header: 1 })).toEqual([values])
  expect(sheet['B1']).toMatchObject({ w: '4.50' })
})
