import { mainProcess } from '@renderer/services/testing'

import type { MessagePart } from '@shared/data/message'
import { Activity, type ReactNode } from 'react'
import { expect, it, vi } from 'vitest'
import { render, renderHook } from 'vitest-browser-react'

import { stopClock } from '@renderer/components/kit/testing'

import { MODEL, ScriptedTopic, serveTopics, storedMessage } from '../testing'
import { executionStreamOverlayService } from './ExecutionStreamOverlayService'
import { handOverStoredAnswers } from './handOver'
import { useExecutionOverlay } from './useExecutionOverlay'

const frame = () => new Promise((resolve) => requestAnimationFrame(resolve))
const textOf = (parts: MessagePart[] = []) =>
  parts.map((part) => ('text' in part ? part.text : part.type)).join()
const shownIn = (topicId: string) =>
  Object.values(executionStreamOverlayService.getView(topicId).overlay).map(textOf).join('|')

it('shows each piece once, whenever it came', async () => {
  const topic = new ScriptedTopic()
  serveTopics(topic)
  const { promise, resolve } = Promise.withResolvers<void>()
  topic.attachGate = promise
  topic.begin('a')
  topic.say('1', '2')
  const { unmount } = await renderHook(() => useExecutionOverlay(topic.id))
  topic.say('3', '4')
  resolve()
  await vi.waitFor(() => expect(shownIn(topic.id)).toBe('1234'))
  topic.say('5')
  await vi.waitFor(() => expect(shownIn(topic.id)).toBe('12345'))
  expect(topic.attached).toBe(1)

  // The reader comes back to where the answer stands by then.
  await unmount()
  topic.say('6')
  await renderHook(() => useExecutionOverlay(topic.id))
  expect(shownIn(topic.id)).toBe('123456')
  expect(topic.attached).toBe(1)
})

it('asks again when the main process could not tell what there was', async () => {
  const topic = new ScriptedTopic()
  serveTopics(topic)
  await renderHook(() => useExecutionOverlay(topic.id))
  topic.attachGate = Promise.reject(new Error('busy'))
  topic.begin('a')
  topic.say('1')
  await vi.waitFor(() =>
    expect(mainProcess.logged).toContainEqual(expect.objectContaining({ message: 'streamAttach failed' })),
  )
  topic.attachGate = undefined
  topic.say('2')
  await vi.waitFor(() => expect(shownIn(topic.id)).toBe('12'))
})

it('says that a complete answer could not be stored', async () => {
  const topic = new ScriptedTopic()
  serveTopics(topic)
  await renderHook(() => useExecutionOverlay(topic.id))
  topic.begin('a')
  topic.say('All of it')
  topic.end()
  topic.end('database or disk is full')
  await vi.waitFor(() => expect(shownIn(topic.id)).toBe('All of it,data-error'))
})

it('says once why an answer ended while it was asked for', async () => {
  const topic = new ScriptedTopic()
  serveTopics(topic)
  const { promise, resolve } = Promise.withResolvers<void>()
  topic.attachGate = promise
  topic.begin('a')
  topic.say('1')
  topic.end('gone')
  await renderHook(() => useExecutionOverlay(topic.id))
  topic.end('gone')
  resolve()
  await vi.waitFor(() => expect(shownIn(topic.id)).toContain('data-error'))
  expect(shownIn(topic.id)).toBe('1,data-error')
})

it('goes on with the same message after a consent', async () => {
  const topic = new ScriptedTopic([storedMessage('a', { role: 'assistant' })])
  serveTopics(topic)
  await renderHook(() => useExecutionOverlay(topic.id))
  topic.begin('a')
  topic.say('May I?')
  await vi.waitFor(() => expect(shownIn(topic.id)).toBe('May I?'))
  topic.end()
  topic.store([{ type: 'text', text: 'May I?' }], 'awaiting-approval')

  topic.begin('a', [{ type: 'text', text: 'Consent given.', state: 'done' }])
  await vi.waitFor(() => expect(shownIn(topic.id)).toBe('Consent given.'))
  topic.say('Done')
  await vi.waitFor(() => expect(shownIn(topic.id)).toBe('Consent given.,Done'))
})

it('gives way to the stored message only when that was read', async () => {
  const topic = new ScriptedTopic()
  serveTopics(topic)
  const { result } = await renderHook(() => useExecutionOverlay(topic.id))
  const answer = (status: 'pending' | 'error') => ({
    id: 'a',
    role: 'assistant' as const,
    parts: [],
    metadata: { status },
  })
  const reading = Promise.withResolvers<ReturnType<typeof answer>[]>()
  const refresh = vi.fn(() => reading.promise)
  const stop = handOverStoredAnswers(topic.id, refresh)
  topic.begin('a')
  topic.say('All')
  await vi.waitFor(() => expect(shownIn(topic.id)).toBe('All'))
  topic.end('gone')
  await vi.waitFor(() => expect(shownIn(topic.id)).toBe('All,data-error'))
  expect(refresh).not.toHaveBeenCalled()

  topic.store([], 'error')
  await frame()
  expect(shownIn(topic.id)).toBe('All,data-error')
  refresh.mockRejectedValueOnce(new Error('The database is busy'))
  refresh.mockResolvedValueOnce([answer('pending')])
  reading.resolve([answer('pending')])
  await vi.waitFor(() => expect(refresh).toHaveBeenCalledTimes(3))
  expect(shownIn(topic.id)).toBe('All,data-error')

  refresh.mockResolvedValue([answer('error')])
  await vi.waitFor(() => expect(result.current.liveAssistants).toEqual([]))
  stop()
})

it('reads again at once when another model has ended meanwhile', async () => {
  const topic = new ScriptedTopic()
  serveTopics(topic)
  await renderHook(() => useExecutionOverlay(topic.id))
  topic.begin('a')
  topic.say('One')
  const turn = { topicId: topic.id, turnId: `${topic.id}:1` }
  const other = { executionId: 'p::other', anchorMessageId: 'b' }
  mainProcess.emit('ai.stream.chunk', { ...turn, ...other, seq: 1, chunk: { type: 'text-start', id: '0' } })
  await vi.waitFor(() =>
    expect(executionStreamOverlayService.getView(topic.id).liveAssistants).toHaveLength(2),
  )

  const reading = Promise.withResolvers<never[]>()
  const refresh = vi.fn(() => reading.promise)
  const stop = handOverStoredAnswers(topic.id, refresh)
  const tellActive = (activeExecutions: (typeof other)[]) =>
    mainProcess.syncCache({
      type: 'shared',
      key: `topic.stream.statuses.${topic.id}`,
      value: { ...turn, status: 'streaming', activeExecutions, awaitingApprovalAnchors: [] },
    })
  topic.end()
  tellActive([other])
  mainProcess.emit('ai.stream.done', { ...turn, ...other, status: 'success', isTopicDone: true })
  tellActive([])
  expect(refresh).toHaveBeenCalledOnce()
  reading.resolve([])
  await frame()
  expect(refresh).toHaveBeenCalledTimes(2)
  stop()
})

it('does not read on for a reader who left meanwhile', async () => {
  const topic = new ScriptedTopic()
  serveTopics(topic)
  await renderHook(() => useExecutionOverlay(topic.id))
  topic.begin('a')
  topic.say('All')
  await vi.waitFor(() => expect(shownIn(topic.id)).toBe('All'))
  topic.end()
  topic.store([])
  const reading = Promise.withResolvers<never>()
  const refresh = vi.fn(() => reading.promise)
  const stop = handOverStoredAnswers(topic.id, refresh)
  stop()
  stopClock()
  reading.reject(new Error('The database is busy'))
  await vi.advanceTimersByTimeAsync(5000)
  expect(refresh).toHaveBeenCalledTimes(1)
})

it('draws pieces that come at once together, also in a tab that was hidden meanwhile', async () => {
  const topic = new ScriptedTopic()
  serveTopics(topic)
  let draws = 0
  function Answer() {
    draws += 1
    return <p>{textOf(useExecutionOverlay(topic.id).overlay['a'])}</p>
  }
  const tab = (mode: 'visible' | 'hidden'): ReactNode => (
    <Activity mode={mode}>
      <Answer />
    </Activity>
  )
  const screen = await render(tab('visible'))
  topic.begin('a')
  topic.say('x')
  await expect.element(screen.getByText('x', { exact: true })).toBeVisible()
  await frame()
  draws = 0
  for (let count = 0; count < 1000; count += 1) topic.say('x')
  await expect.element(screen.getByText('x'.repeat(1001), { exact: true })).toBeVisible()
  expect(draws).toBe(1)

  await screen.rerender(tab('hidden'))
  topic.say('y')
  await screen.rerender(tab('visible'))
  topic.say('z')
  await expect.element(screen.getByText(`${'x'.repeat(1001)}yz`)).toBeVisible()
})

it('leaves no listener behind when the topic is over', async () => {
  const topic = new ScriptedTopic()
  serveTopics(topic)
  const detached = vi.fn()
  mainProcess.answer('ai.stream.detach', detached)
  const { unmount } = await renderHook(() => useExecutionOverlay(topic.id))
  topic.begin('a')
  topic.say('x')
  await vi.waitFor(() => expect(shownIn(topic.id)).toBe('x'))
  const finished = vi.fn()
  executionStreamOverlayService.onFinish(topic.id, finished)
  topic.end()
  topic.store([])
  expect(finished).toHaveBeenCalledExactlyOnceWith(MODEL, expect.objectContaining({ isError: false }))
  executionStreamOverlayService.disposeOverlay(topic.id, 'a')
  await unmount()
  await vi.waitFor(() => expect(detached).toHaveBeenCalledTimes(1))
})
