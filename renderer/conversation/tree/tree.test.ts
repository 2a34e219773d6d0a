import type { BranchMessage, Message } from '@shared/data/message'
import { describe, expect, it } from 'vitest'

import { buildSiblingsMap, flattenBranchMessages, projectBranchMessagesToUI } from './messageTree'
import { addToBranch } from './reservedMessages'

let clock = 0
const message = (id: string, fields: Partial<Message> = {}): Message => {
  const createdAt = new Date((clock += 1000)).toISOString()
  const data = { parts: [{ type: 'text' as const, text: id }] }
  return { id, role: 'user', parentId: null, siblingsGroupId: 0, data, createdAt, ...fields } as Message
}
const answer = (id: string, modelId: string | null, fields: Partial<Message> = {}) =>
  message(id, { role: 'assistant', modelId, parentId: 'q', siblingsGroupId: 1, ...fields })

const flat = (items: BranchMessage[]) =>
  flattenBranchMessages(items).map(({ message: { id }, isActiveBranch }) => (isActiveBranch ? `${id}*` : id))
const siblings = (items: BranchMessage[]) =>
  Object.fromEntries(
    Object.entries(buildSiblingsMap(items)).map(([id, group]) => [id, group.map((m) => m.id).join()]),
  )

describe('a branch with siblings', () => {
  const [first, other, again, nameless] = [
    answer('1', 'p::m'),
    answer('2', 'p::n'),
    answer('3', 'p::m'),
    answer('4', 'x'),
  ]

  it('shows one answer of each model, and lets the reader switch between those of one', () => {
    const items = [{ message: first, siblingsGroup: [again, nameless, other] }]
    expect(flat(items)).toEqual(['1*', '2', '4'])
    expect(siblings(items)).toEqual({ 1: '1,3', 3: '1,3' })
    // From another model's answer on, the newest of the first model is shown.
    expect(flat([{ message: other, siblingsGroup: [first, again] }])).toEqual(['3', '2*'])
  })

  it('shows the version of a question that is on it', () => {
    const [old, edited] = [message('old'), message('edited')]
    const items = [{ message: old, siblingsGroup: [edited] }]
    expect(flat(items)).toEqual(['old*'])
    expect(siblings(items)).toEqual({ old: 'old,edited', edited: 'old,edited' })
  })

  it('keeps the form of messages that did not change', () => {
    const cache = new WeakMap()
    const before = projectBranchMessagesToUI([{ message: first }, { message: other }], cache)
    const changed = { ...other, stats: { totalTokens: 0 } }
    const after = projectBranchMessagesToUI([{ message: first }, { message: changed }], cache)
    expect(after.map((ui, index) => ui === before[index])).toEqual([true, false])
    expect(after[1]!.metadata).not.toHaveProperty('totalTokens')
  })
})

describe('messages that were only just stored', () => {
  const items = ['q1', 'a1', 'q2', 'a2'].map((id) => ({
    message: message(id, {
      parentId: { q2: 'a1', a2: 'q2', q1: 'root', a1: 'q1' }[id],
      role: id.startsWith('a') ? 'assistant' : 'user',
      siblingsGroupId: id === 'a2' ? 7 : 0,
    }),
  }))
  const add = (...added: Message[]) =>
    addToBranch({ items, hasOlder: false }, added)
      .map((item) => [item.message.id, ...(item.siblingsGroup ?? []).map(({ id }) => id)].join('/'))
      .join(' ')

  it.each<[string, Message[], string]>([
    [
      'a question that two models answer',
      [
        message('q3', { parentId: 'a2' }),
        answer('x', 'm', { parentId: 'q3' }),
        answer('y', 'n', { parentId: 'q3' }),
      ],
      'q1 a1 q2 a2 q3 x/y',
    ],
    ['another answer', [answer('b2', 'm', { parentId: 'q2', siblingsGroupId: 7 })], 'q1 a1 q2 b2/a2'],
    ['a question from further up', [message('q9', { parentId: 'a1' })], 'q1 a1 q9'],
    ['another first question', [message('q0', { parentId: 'root' })], 'q0'],
    ['one whose place is not loaded', [message('q9', { parentId: 'far' })], 'q1 a1 q2 a2'],
  ])('stand where they will be read: %s', (_name, added, expected) => {
    expect(add(...added)).toBe(expected)
  })

  it('begin a topic', () => {
    const empty = { items: [], hasOlder: false }
    expect(addToBranch(empty, [message('q', { parentId: 'root' })])).toHaveLength(1)
  })
})
