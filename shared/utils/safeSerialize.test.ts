import { expect, it } from 'vitest'

import { isSerializable, safeSerialize } from './safeSerialize'

it('writes down any value', () => {
  const shared = { x: 1 }
  const value = { a: shared, b: shared, c: undefined, d: /a"b/g, e: new Map([['k', new Set([1n])]]), f() {} }
  expect(isSerializable({ a: shared, b: shared })).toBe(false)
  expect(JSON.parse(safeSerialize(value)!)).toEqual({
    a: { x: 1 },
    b: '[Circular]',
    c: '[undefined]',
    d: '{RegExp: "/a"b/g"}',
    e: { k: ['1'] },
    f: '[Function: f]',
  })
  expect(safeSerialize(value, { onError: 'omit' })).toBeNull()
  expect(() => safeSerialize(value, { onError: 'error' })).toThrow('cannot be safely serialized')
  expect(safeSerialize([1], { pretty: false })).toBe('[1]')
})
