import { expect, it } from 'vitest'

import { createCodec } from './codec'
import { createLink } from './link'

const { encode, decode } = createCodec()

/** As the page's side of the socket gets it. */
const travel = (value: unknown) => decode(encode(value))

const values: Record<string, unknown> = {
  'plain data': { text: 'ä\u2028"', list: [1, -2.5, null, true], empty: {} },
  undefined: { known: undefined, list: [undefined, 1] },
  'odd numbers': [NaN, Infinity, -Infinity, -0, 12345678901234567890n],
  dates: [new Date(0), new Date(NaN)],
  'maps and sets': new Map<unknown, unknown>([
    [{ id: 1 }, new Set(['a', undefined])],
    ['b', new Date(1)],
  ]),
  bytes: { one: new Uint8Array([1, 2]), none: new Uint8Array(), floats: new Float64Array([0.5]) },
  'long texts': { good: '\ufeffä€😀'.repeat(9_000), bad: '\ud83d'.repeat(9_000) },
  'long lists': Array.from({ length: 120 }, (_, id) => ({
    id,
    tags: [[], undefined],
    text: 'ä'.repeat(id * 20),
  })),
  'a buffer': new Uint8Array([9, 8, 7]).buffer,
  'a key that looks like a mark': { '\u0001': ['Date', 0], at: new Date(2) },
  'a key that could change the prototype': JSON.parse('{"__proto__": {"admin": true}, "at": null}'),
}

it.each(Object.entries(values))('carries %s', (_name, value) => {
  expect(travel([value])).toStrictEqual([value])
})

it('sends of a Node.js buffer only its own part', () => {
  const part = Buffer.from('before part after').subarray(7, 11)
  const arrived = travel(part) as Uint8Array
  expect([arrived.constructor, Buffer.from(arrived).toString(), arrived.buffer.byteLength]).toEqual([
    Uint8Array,
    'part',
    4,
  ])
})

it('keeps what an error says, its kind, cause and own fields', () => {
  const cause = Object.assign(new Error('disk full'), { code: 'ENOSPC' })
  const error = travel(Object.assign(new RangeError('Too much', { cause }), { limit: 5 })) as RangeError
  expect(error).toBeInstanceOf(RangeError)
  expect(error).toMatchObject({
    message: 'Too much',
    limit: 5,
    cause: { message: 'disk full', code: 'ENOSPC' },
  })
  class NotFound extends Error {
    override name = 'NotFound'
  }
  expect(travel(new NotFound('gone'))).toMatchObject({ name: 'NotFound', message: 'gone' })
})

it('refuses what has no meaning elsewhere', () => {
  for (const value of [() => 1, Symbol('a'), Promise.resolve(1), { deep: [new WeakMap()] }]) {
    expect(() => encode(value)).toThrow(/can't be sent/)
  }
})

it('loses, doubles and swaps nothing when the socket breaks', () => {
  const [here, there] = [createLink(), createLink()]
  const arrived: string[] = []
  let isBroken = false
  const connect = () => {
    const deliver = (frame: unknown) => {
      // What was written into a broken socket is lost.
      if (!isBroken && there.receive(frame)) arrived.push(frame as string)
    }
    there.attach((frame) => void here.receive(frame), 0)
    here.attach(deliver, there.received())
  }
  here.send('M0')
  connect()
  for (let number = 1; number < 200; number++) {
    if (number % 50 === 0) isBroken = true
    here.send(`M${number}`)
    if (number % 50 === 7) {
      here.detach()
      isBroken = false
      connect()
    }
  }
  expect(arrived).toEqual(Array.from({ length: 200 }, (_, number) => `M${number}`))
  expect(here.waiting.length).toBeLessThan(50)
})
