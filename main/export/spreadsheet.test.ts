import { read, utils } from '@e965/xlsx'
import { expect, it } from 'vitest'

import { buildSpreadsheet } from './spreadsheet'

it('keeps texts as they are, and makes numbers of those that can be nothing else', () => {
  const rows = [
    ['Name', 'Price'],
    ['=1+1', '12.5'],
    ['007', '1,234'],
  ]
  const { Sheets, SheetNames } = read(buildSpreadsheet(rows))
  const sheet = Sheets[SheetNames[0]!]!
  expect(sheet['A2']).toMatchObject({ t: 's', v: '=1+1' })
  expect(utils.sheet_to_json(sheet, { header: 1 })).toEqual([rows[0], ['=1+1', 12.5], rows[2]])
})
