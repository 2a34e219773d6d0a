import { mainProcess } from '@renderer/services/testing'

import type { StreamStatus } from '@shared/data/cache'
import { afterEach, expect, it, vi } from 'vitest'

import { cacheService } from '@renderer/services/cache/CacheService'

import { followupsKeyOf } from '../drafts'
import { FollowupQueue, queues, type SendFollowup } from './FollowupQueue'

const draft = (text: string) => ({ draft: { text, tokens: [] } })
const texts = (send: { mock: { calls: Parameters<SendFollowup>[] } }) =>
  send.mock.calls.map(([, followup]) => followup.draft.text)

let topic = 0
function open(send: SendFollowup) {
  const topicId = `topic-${(topic += 1)}`
  const answer = (status: StreamStatus['status'], lastCompletedAt?: number) =>
    cacheService.setShared(`topic.stream.statuses.${topicId}`, { status, lastCompletedAt } as StreamStatus)
  answer('streaming')
  // Two windows show the conversation.
  const queues = [new FollowupQueue(topicId, send), new FollowupQueue(topicId, send)]
  return { queue: queues[0]!, answer }
}

afterEach(() => localStorage.clear())

it('sends one message after each answer, whatever happens meanwhile', async () => {
  const send = vi.fn<SendFollowup>(async () => true)
  const { queue, answer } = open(send)
  for (const text of ['a', 'b', 'c']) queue.enqueue(draft(text))
  answer('done', 1)
  await vi.waitFor(() => expect(texts(send)).toEqual(['a']))
  await vi.waitFor(() => expect(queue.getState().items).toHaveLength(2))
  queue.reorder(queue.getState().items.toReversed())
  answer('streaming')
  answer('done', 2)
  await vi.waitFor(() => expect(texts(send)).toEqual(['a', 'c']))
  await vi.waitFor(() => expect(queue.getState().items).toHaveLength(1))

  queue.setPaused(true)
  answer('done', 3)
  await navigator.locks.query()
  expect(send).toHaveBeenCalledTimes(2)
  queue.setPaused(false)
  await vi.waitFor(() => expect(texts(send)).toEqual(['a', 'c', 'b']))
})

it('sends at once what was queued just as the answer ended', async () => {
  const send = vi.fn<SendFollowup>(async () => true)
  const { queue, answer } = open(send)
  answer('done', 1)
  queue.enqueue(draft('late'))
  await vi.waitFor(() => expect(texts(send)).toEqual(['late']))
})

it('keeps no conversation in mind that is closed, unless something waits there', async () => {
  const send = vi.fn<SendFollowup>(async () => true)
  cacheService.setShared('topic.stream.statuses.closed', { status: 'streaming' } as StreamStatus)
  const queue = new FollowupQueue('closed', send)
  queue.subscribe(() => {})()
  expect(queues.has('closed')).toBe(false)

  const close = queue.subscribe(() => {})
  queue.enqueue(draft('later'))
  close()
  expect(queues.get('closed')).toBe(queue)
  cacheService.setShared('topic.stream.statuses.closed', {
    status: 'done',
    lastCompletedAt: 1,
  } as StreamStatus)
  await vi.waitFor(() => expect(queues.has('closed')).toBe(false))
  expect(texts(send)).toEqual(['later'])
})

it('goes on after a restart, which no answer has outlived', async () => {
  localStorage.setItem(
    followupsKeyOf('restarted'),
    JSON.stringify({
      items: [
        { id: 'a', ...draft('a') },
        { id: 'b', ...draft('b') },
      ],
      isPaused: false,
    }),
  )
  const send = vi.fn<SendFollowup>(async (topicId) => {
    cacheService.setShared(`topic.stream.statuses.${topicId}`, { status: 'streaming' } as StreamStatus)
    return true
  })
  const queues = [new FollowupQueue('restarted', send), new FollowupQueue('restarted', send)]
  await vi.waitFor(() => expect(queues[1]!.getState().items).toHaveLength(1))
  await navigator.locks.query()
  expect(texts(send)).toEqual(['a'])
})

it.each(['aborted', 'error'] as const)(
  'waits after an answer that ended as "%s", also after a restart, until it is told to go on',
  async (status) => {
    const send = vi.fn<SendFollowup>(async () => true)
    const { queue, answer } = open(send)
    for (const text of ['a', 'b']) queue.enqueue(draft(text))
    if (status === 'aborted') queue.stop()
    answer(status)
    localStorage.setItem(followupsKeyOf(`after ${status}`), JSON.stringify(queue.getState()))
    const restarted = new FollowupQueue(`after ${status}`, send)
    await navigator.locks.query()
    expect(send).not.toHaveBeenCalled()

    for (const each of [queue, restarted]) {
      each.setPaused(false)
      await vi.waitFor(() => expect(each.getState().items).toHaveLength(1))
    }
    expect(texts(send)).toEqual(['a', 'a'])
  },
)

it('waits for a permission also after a restart', async () => {
  const send = vi.fn<SendFollowup>(async () => true)
  const { queue, answer } = open(send)
  queue.enqueue(draft('a'))
  answer('awaiting-approval')
  localStorage.setItem(followupsKeyOf('asked'), JSON.stringify(queue.getState()))
  const restarted = new FollowupQueue('asked', send)
  await navigator.locks.query()
  expect(send).not.toHaveBeenCalled()

  const done = { status: 'done', lastCompletedAt: 1 } as StreamStatus
  cacheService.setShared('topic.stream.statuses.asked', done)
  await vi.waitFor(() => expect(restarted.getState().items).toEqual([]))
  expect(texts(send)).toEqual(['a'])
})

it('keeps what could not be sent, and gives back nothing that is on its way', async () => {
  const sent = Promise.withResolvers<boolean>()
  const send = vi.fn<SendFollowup>().mockResolvedValueOnce(false).mockReturnValueOnce(sent.promise)
  const { queue, answer } = open(send)
  queue.enqueue(draft('a'))
  const [{ id }] = queue.getState().items as [{ id: string }]
  answer('done', 1)
  await vi.waitFor(() => expect(send).toHaveBeenCalledOnce())
  void queue.steer(id)
  await vi.waitFor(() => expect(send).toHaveBeenCalledTimes(2))
  const taken = queue.take(id)
  sent.resolve(true)
  expect(await taken).toBeUndefined()
  expect(queue.getState().items).toEqual([])
  expect(mainProcess.logged).toEqual([])
})
