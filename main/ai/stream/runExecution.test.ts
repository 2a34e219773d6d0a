import type { ChatChunk } from '@shared/ai/chat'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'

import { application } from '../../core/application'
import { runExecution } from './runExecution'

let wake: () => void
let holds = 0
beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const onDidResume = (listener: () => void) => {
    wake = listener
    return { dispose() {} }
  }
  const preventSleep = () => {
    holds += 1
    return { dispose: () => (holds -= 1) }
  }
  vi.spyOn(application, 'getReady').mockReturnValue({ onDidResume, preventSleep } as never)
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

const word: ChatChunk = { type: 'text-delta', id: '1', delta: 'One ' }
const call: ChatChunk = { type: 'tool-input-available', toolCallId: '1', toolName: 'count', input: {} }

it.each([
  ['ends what stays silent', [word], true, [], 'error'],
  ['lets a service go on that still speaks', [word], true, [word], 'paused'],
  ['waits for a tool that is at work', [call], true, [], 'paused'],
  ['waits for a program of this computer', [word], false, [], 'paused'],
])('after the sleep of the computer %s', async (_, before, isRemote, after, status) => {
  const { readable, writable } = new TransformStream<ChatChunk, ChatChunk>()
  const writer = writable.getWriter()
  const onChunk = vi.fn()
  const abortController = new AbortController()
  const patience = () => 1_800_000
  const options = { topicId: 'topic', modelId: 'model', abortController, patience, isRemote, onChunk }
  const outcome = runExecution(async () => readable, options)
  const say = async (chunks: ChatChunk[]) => {
    onChunk.mockClear()
    for (const chunk of chunks) await writer.write(chunk)
    await vi.waitFor(() => expect(onChunk).toHaveBeenCalledTimes(chunks.length))
  }
  await say(before)
  wake()
  await say(after)
  vi.advanceTimersByTime(30_000)
  abortController.abort() // As "Stop" does, for those that go on.
  await vi.advanceTimersByTimeAsync(100)
  expect((await outcome).status).toBe(status)
})

it('keeps the computer awake during a long answer, unless that waits for the person', async () => {
  const { readable, writable } = new TransformStream<ChatChunk, ChatChunk>()
  const writer = writable.getWriter()
  const outcome = runExecution(async () => readable, {
    topicId: 'topic',
    modelId: 'model',
    abortController: new AbortController(),
    patience: () => 1_800_000,
    isRemote: false,
    onChunk: () => {},
  })
  const afterMinute = async (chunk: ChatChunk) => {
    await writer.write(chunk)
    await vi.advanceTimersByTimeAsync(60_000)
    return holds
  }
  expect(await afterMinute(call)).toBe(1)
  expect(await afterMinute({ type: 'tool-approval-request', approvalId: '1', toolCallId: '1' })).toBe(0)
  expect(await afterMinute(word)).toBe(1)
  await writer.close()
  await outcome
  expect(holds).toBe(0)
})
