import { mainProcess } from '@renderer/services/testing'

import type { Message } from '@shared/data/message'
import { beforeEach, expect, it, vi } from 'vitest'

import { storedMessage } from '../testing'
import { TopicBranch } from './TopicBranch'

/** The main process with one long branch, which it gives away as the real one does. */
let stored: Message[]
const askedFor = (path: string) => mainProcess.requests.filter((request) => request.path === path).length

const add = (id: string, fields: Partial<Message> = {}) => {
  stored.push(storedMessage(id, { parentId: stored.at(-1)?.id ?? 'root', topicId: 't', ...fields }))
}

beforeEach(() => {
  stored = []
  for (let index = 0; index < 1000; index++) add(`m${index}`)
  mainProcess.requests.length = 0
  mainProcess.serve('GET', '/topics/t/messages', ({ params }) => {
    const { cursor, limit } = params as { cursor?: string; limit: number }
    const onBranch = stored.filter(({ siblingsGroupId, id }) => !siblingsGroupId || !id.startsWith('other'))
    const end = cursor ? onBranch.findIndex(({ id }) => id === cursor) : onBranch.length
    const start = Math.max(0, end - limit)
    return {
      items: onBranch.slice(start, end).map((message) => ({ message })),
      activeNodeId: stored.at(-1)!.id,
      assistantId: null,
      ...(start > 0 && { nextCursor: onBranch[start]!.id }),
    }
  })
})

const open = async () => {
  const branch = new TopicBranch('t')
  branch.subscribe(() => {})
  await branch.refresh()
  return branch
}
const idsOf = ({ view }: TopicBranch) => view.items.map(({ message }) => message.id)

it('reads a long conversation once, and after a turn only its end', async () => {
  const branch = await open()
  await Promise.all([branch.loadOlder(), branch.loadOlder()])
  expect(idsOf(branch)).toEqual(stored.slice(-100).map(({ id }) => id))
  expect(await branch.loadUntil('m7')).toBe(true)
  expect(await branch.loadUntil('gone')).toBe(false)
  expect(idsOf(branch)).toHaveLength(1000)
  const [first] = branch.view.items
  mainProcess.requests.length = 0

  add('question')
  add('answer')
  branch.noteChange([
    { endpoint: '/topics/:topicId/messages', params: { topicId: 't' }, entityIds: ['question', 'answer'] },
  ])
  await vi.waitFor(() => expect(idsOf(branch)).toHaveLength(1002))
  expect(branch.view.items[0]).toBe(first)
  expect(mainProcess.requests).toHaveLength(1)
})

it('reads older messages again that were changed or deleted, and no others', async () => {
  const branch = await open()
  await branch.loadUntil('m0')
  mainProcess.requests.length = 0
  stored[300] = { ...stored[300]!, status: 'error' }
  stored[701] = { ...stored[701]!, parentId: 'm699' }
  stored.splice(700, 1)
  branch.noteChange([{ endpoint: '/topics/:topicId/messages', entityIds: ['m300', 'm700'] }])
  await branch.refresh()
  expect(idsOf(branch)).toEqual(stored.map(({ id }) => id))
  expect(branch.view.items[300]!.message.status).toBe('error')
  expect(askedFor('/topics/t/messages')).toBe(3)
})

it('shows another branch from where it leaves the first, also one that goes on for long', async () => {
  const branch = await open()
  await branch.loadUntil('m0')
  const long = stored
  stored = long.slice(0, 500)
  add('elsewhere')
  await branch.refresh()
  expect(idsOf(branch)).toEqual(stored.map(({ id }) => id))
  stored = long
  await branch.refresh()
  expect(idsOf(branch)).toEqual(long.map(({ id }) => id))
})

it('keeps what was said meanwhile out of a read that began before', async () => {
  const branch = await open()
  add('new')
  const reading = branch.refresh()
  branch.change(({ items }) => [...items, { message: storedMessage('newer', { parentId: 'new' }) }])
  add('newer')
  await reading
  expect(idsOf(branch).slice(-2)).toEqual(['new', 'newer'])
})
