import type { ChatChunk } from '@shared/ai/chat'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'

import { application } from '../../core/application'
import { runExecution } from './runExecution'

let wake: () => void
beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const onDidResume = (listener: () => void) => {
    wake = listener
    return { dispose() {} }
  }
  vi.spyOn(application, 'getReady').mockReturnValue({ onDidResume } as never)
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
