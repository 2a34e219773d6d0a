import { readUIMessageStream, type UIMessage, type UIMessageChunk } from 'ai'
import { describe, expect, it } from 'vitest'

import type { MessagePart } from '../data/message'
import type { ChatChunk } from './chat'
import { LiveMessage } from './LiveMessage'

/** What the SDK makes of the same pieces; the answer is the same in both forms. */
async function readWithSdk(chunks: ChatChunk[], parts: MessagePart[]): Promise<unknown> {
  const stream = new ReadableStream<UIMessageChunk>({
    start(controller) {
      for (const chunk of structuredClone(chunks)) controller.enqueue(chunk as UIMessageChunk)
      controller.close()
    },
  })
  let last: UIMessage | undefined
  const message = { id: 'm', role: 'assistant', parts: structuredClone(parts) } as UIMessage
  for await (last of readUIMessageStream({ stream, message }));
  return plain(last?.parts)
}

const plain = (value: unknown): unknown => JSON.parse(JSON.stringify(value ?? null))

const call = { toolCallId: 'c', toolName: 'read' }
const said = (id: string, ...deltas: string[]): ChatChunk[] => [
  { type: 'text-start', id },
  ...deltas.map((delta): ChatChunk => ({ type: 'text-delta', id, delta })),
  { type: 'text-end', id },
]
const asked: ChatChunk[] = [
  { type: 'start-step' },
  { type: 'tool-input-start', ...call, title: 'Read' },
  { type: 'tool-input-delta', toolCallId: 'c', inputTextDelta: '{"path":' },
  { type: 'tool-input-delta', toolCallId: 'c', inputTextDelta: '"a"}' },
  { type: 'tool-input-available', ...call, input: { path: 'a' }, providerMetadata: { zentri: { a: 1 } } },
]

describe('a live message', () => {
  it.each<[string, ChatChunk[], MessagePart[]?]>([
    [
      'thoughts beside texts, with what the service notes on them',
      [
        { type: 'start', messageId: 'm' },
        { type: 'start-step' },
        { type: 'reasoning-start', id: '0', providerMetadata: { zentri: { startedAt: 1 } } },
        { type: 'text-start', id: '0' },
        { type: 'reasoning-delta', id: '0', delta: 'Hm' },
        { type: 'text-delta', id: '0', delta: 'Yes' },
        { type: 'reasoning-end', id: '0', providerMetadata: { zentri: { startedAt: 1, thinkingMs: 2 } } },
        { type: 'text-delta', id: '0', delta: '!', providerMetadata: { zentri: { references: [] } } },
        { type: 'text-end', id: '0' },
        { type: 'finish-step' },
        ...said('0', 'The id ', 'again'),
        { type: 'finish' },
      ],
    ],
    [
      'a tool that reports on its way, and one that fails',
      [
        ...asked,
        { type: 'tool-output-available', toolCallId: 'c', output: 'half', preliminary: true },
        { type: 'tool-output-available', toolCallId: 'c', output: 'all', providerMetadata: { x: { b: 1 } } },
        { type: 'start-step' },
        { type: 'tool-input-available', ...call, input: { path: 'b' }, dynamic: true },
        { type: 'tool-output-error', toolCallId: 'c', errorText: 'gone' },
        {
          type: 'tool-input-error',
          ...call,
          toolCallId: 'd',
          input: '{',
          errorText: 'no JSON',
          dynamic: true,
        },
      ],
    ],
    [
      'a consent that is asked for, and refused',
      [
        ...asked,
        { type: 'tool-approval-request', toolCallId: 'c', approvalId: 'a' },
        { type: 'tool-approval-response', approvalId: 'a', approved: false, reason: 'no' },
        { type: 'tool-output-denied', toolCallId: 'c' },
      ],
    ],
    [
      'an answer that goes on after the consent',
      [
        { type: 'start', messageId: 'm' },
        { type: 'tool-output-available', toolCallId: 'c', output: 1 },
        { type: 'start-step' },
        ...said('0', 'Done'),
      ],
      [
        { type: 'text', text: 'Shall I?', state: 'done' },
        {
          type: 'tool-run',
          toolCallId: 'c',
          input: {},
          state: 'approval-responded',
          approval: { id: 'a', approved: true },
        },
      ],
    ],
    [
      'sources, files and data, some of which is replaced or passes by',
      [
        { type: 'source-url', sourceId: '1', url: 'https://example.com', title: 'Example' },
        { type: 'file', url: 'data:,', mediaType: 'text/plain' },
        { type: 'data-compaction-anchor', id: '1', data: { status: 'compacting', phase: 'in-loop' } },
        { type: 'data-code', data: { content: 'passing' }, transient: true },
        { type: 'data-compaction-anchor', id: '1', data: { status: 'done', phase: 'in-loop' } },
        { type: 'data-code', data: { content: 'a' } },
        { type: 'data-code', data: { content: 'b' } },
      ],
    ],
    [
      'a step that begins again',
      [
        ...said('0', 'Kept'),
        { type: 'start-step' },
        ...said('1', 'Not kept'),
        { type: 'reset-step' },
        ...said('1', 'Now'),
      ],
    ],
  ])('holds what will be stored: %s', async (_name, chunks, begun = []) => {
    const message = new LiveMessage(begun)
    for (const chunk of chunks) expect(message.add(chunk)).toBe(true)
    expect(plain(message.read())).toEqual(await readWithSdk(chunks, begun))
  })

  it('keeps every part that did not change, and the whole list when none did', () => {
    const message = new LiveMessage([{ type: 'text', text: 'before' }])
    for (const chunk of [...said('0', 'one'), ...said('1')]) message.add(chunk)
    message.add({ type: 'text-start', id: '2' })
    const before = message.read()
    expect(message.read()).toBe(before)
    message.add({ type: 'text-delta', id: '2', delta: 'two' })
    const after = message.read()
    expect(after.map((part, index) => part === before[index])).toEqual([true, true, true, false])
    expect(before[3]).toMatchObject({ text: '' })
  })

  it('shows the arguments of a tool while they come', () => {
    const message = new LiveMessage()
    for (const chunk of asked.slice(0, 3)) message.add(chunk)
    message.add({ type: 'tool-input-delta', toolCallId: 'c', inputTextDelta: '"src/ma' })
    expect(message.read()[1]).toMatchObject({ state: 'input-streaming', input: { path: 'src/ma' } })
  })

  it('leaves out a piece that fits nothing', () => {
    const message = new LiveMessage()
    expect(message.add({ type: 'text-delta', id: '9', delta: 'lost' })).toBe(false)
    expect(message.add({ type: 'tool-output-available', toolCallId: '9', output: 1 })).toBe(false)
    expect(message.read()).toEqual([])
  })
})
