import { expect, it } from 'vitest'

import { findParts } from './writtenWords'

it('finds the parts of a PDF file, also those that are packed with others, as they were written last', () => {
  const read = findParts(
    Buffer.from(`%PDF-1.7
      1 0 obj <</Type/ObjStm /N 2 /First 8>> stream\n5 0 6 5 <<A>><<B>>\nendstream endobj
      12 0 obj <</Length 3>> stream\r\nold\r\nendstream endobj
      12 0 obj <</Length 3>> stream\r\nnew\r\nendstream endobj`),
  )
  expect(read(5).head).toBe('<<A>>')
  expect(read(6).head.trim()).toBe('<<B>>')
  expect(read(12).content.trim()).toBe('new')
  expect(read(2)).toEqual({ head: '', content: '' })
})
