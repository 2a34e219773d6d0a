import '@renderer/services/testing'

import type { TabRecord } from '@shared/data/cache'
import { expect, it } from 'vitest'

import { TabLruManager } from './TabLruManager'

/** "a3": seen at 3; "P" in front: pinned, "-": asleep; without a number never seen. */
const parse = (text: string) =>
  text.split(' ').map((word) => {
    const [, mark, id, time] = /^([P-]?)([a-z]+)(\d*)$/.exec(word)!
    return {
      id,
      isPinned: mark === 'P',
      isDormant: mark === '-',
      lastAccessTime: time ? Number(time) : undefined,
    } as TabRecord
  })

it.each([
  ['as many as may be', 'a1 b2 c3', ''],
  ['the oldest, but neither pinned, home nor active', 'Pa1 home2 b3 c4 d5', 'c d'],
  ['those never seen first', 'b1 a7 c d5', 'c'],
  ['nobody that sleeps already', '-a1 b2 c3 d4', ''],
  ['pinned ones beyond the hard cap', 'Pa3 b9 Pc1 Pd2 Pe4 Pf5', 'c d a'],
  ['nobody with something to lose', 'held1 b2 c3 d4', 'c'],
])('puts to sleep: %s', (_, tabs, asleep) => {
  const manager = new TabLruManager({ softCap: 3, hardCap: 5 })
  expect(manager.checkAndGetDormantCandidates(parse(tabs), 'b', (id) => id === 'held').join(' ')).toBe(asleep)
})
