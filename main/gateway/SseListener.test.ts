import { expect, it } from 'vitest'

import type { ChatChunk } from '@shared/ai/chat'

import { SseListener, type SseListenerOptions } from './SseListener'

function listen(options?: SseListenerOptions) {
  const frames: string[] = []
  const sink = { isOpen: true, ends: 0 }
  const listener = new SseListener(
    {
      write: (frame) => frames.push(frame),
      end: () => {
        sink.ends += 1
        sink.isOpen = false
      },
      isAlive: () => sink.isOpen,
    },
    options,
  )
  return { listener, frames, sink }
}
const say = (delta: string): ChatChunk => ({ type: 'text-delta', id: '1', delta })
const error = { name: 'Error', message: 'No', stack: null }

it('writes pieces as JSON, then one end, and nothing after it', () => {
  const { listener, frames, sink } = listen()
  listener.onChunk(say('Hi'))
  listener.onPaused()
  listener.onChunk(say('more'))
  listener.onError({ error })
  expect(frames).toEqual(['data: {"type":"text-delta","id":"1","delta":"Hi"}\n\n', 'data: [DONE]\n\n'])
  expect(sink.ends).toBe(1)
})

it('reports a failure as its last frame', () => {
  const { listener, frames, sink } = listen()
  listener.onError({ error })
  expect(frames).toEqual([`data: ${JSON.stringify({ type: 'error', error })}\n\n`])
  expect(sink.ends).toBe(1)
})

it('leaves out what a formatter has no frame for', () => {
  const formatted = listen({
    formatChunk: (chunk) => (chunk.type === 'text-delta' ? ['', chunk.delta, '!'] : null),
    formatDone: () => 'end',
  })
  for (const chunk of [say('Hi'), { type: 'start' } as const]) formatted.listener.onChunk(chunk)
  formatted.listener.onPaused()
  expect(formatted.frames).toEqual(['Hi', '!', 'end'])

  const mapped = listen({ mapChunk: (chunk) => (chunk.type === 'start' ? null : 1) })
  for (const chunk of [{ type: 'start' } as const, say('Hi')]) mapped.listener.onChunk(chunk)
  expect(mapped.frames).toEqual(['data: 1\n\n'])
})

it('stays silent once its reader has gone', () => {
  const { listener, frames, sink } = listen()
  sink.isOpen = false
  listener.onDone()
  expect([frames, sink.ends]).toEqual([[], 0])
})
