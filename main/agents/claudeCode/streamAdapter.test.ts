import type { SDKMessage } from '@anthropic-ai/claude-agent-sdk'
import { expect, it } from 'vitest'

import { LiveMessage } from '@shared/ai/LiveMessage'

import { ClaudeCodeStreamAdapter } from './ClaudeCodeStreamAdapter'
import type { ConnectionEvent } from './ConnectionEvent'

const event = (event: object, more = {}) => ({
  type: 'stream_event',
  event,
  parent_tool_use_id: null,
  ...more,
})
const start = (id: string) => event({ type: 'message_start', message: { id, usage: {} } })
const streamed = (id: string, text: string) => [
  start(id),
  event({ type: 'content_block_start', index: 0, content_block: { type: 'text', text: '' } }),
  event({ type: 'content_block_delta', index: 0, delta: { type: 'text_delta', text } }),
  event({ type: 'content_block_stop', index: 0 }),
]
const whole = (id: string, ...content: object[]) => ({
  type: 'assistant',
  message: { id, content },
  parent_tool_use_id: null,
})
const retry = { type: 'system', subtype: 'api_retry', attempt: 1, error: 'unknown', error_status: null }
const text = (text: string) => ({ type: 'text', text })
const call = (name: string, input: object) => ({ type: 'tool_use', id: 'c1', name, input })
const result = (content: unknown) => ({
  type: 'user',
  message: { content: [{ type: 'tool_result', tool_use_id: 'c1', content }] },
  parent_tool_use_id: null,
})
const image = { type: 'image', source: { type: 'base64', data: 'AAAA' } }
const end = (more = {}) => ({
  type: 'result',
  subtype: 'success',
  is_error: false,
  stop_reason: null,
  ...more,
})

function hear(messages: object[], isBrokenOff = false) {
  const events: ConnectionEvent[] = []
  const adapter = new ClaudeCodeStreamAdapter((event) => events.push(event))
  adapter.beginTurn()
  for (const message of messages) adapter.handleMessage(message as SDKMessage)
  if (isBrokenOff) adapter.breakOff()
  const answer = new LiveMessage()
  for (const event of events) if (event.type === 'chunk') answer.add(event.chunk)
  return { parts: answer.read(), events }
}

it.each([
  ['what was streamed and comes again', [...streamed('m1', 'Hello'), whole('m1', text('Hello'))], ['Hello']],
  ['what was cut in the stream', [...streamed('m1', 'Hel'), whole('m1', text('Hello'))], ['Hel', 'lo']],
  [
    'a notice that was never streamed',
    [...streamed('m1', 'Hello'), whole('m1', text('Hello')), whole('m2', text('Compacted'))],
    ['Hello', 'Compacted'],
  ],
  [
    'answers that are not streamed at all',
    [whole('m1', text('Hello')), whole('m2', text('Bye'))],
    ['Hello', 'Bye'],
  ],
  [
    'what is said anew, since the connection broke',
    [
      ...streamed('m1', 'Hello th'),
      retry,
      ...streamed('m2', 'Good mor'),
      retry,
      ...streamed('m3', 'Hello there'),
    ],
    ['Hello there'],
  ],
  [
    'what is said anew without a stream',
    [...streamed('m1', 'Hello th'), retry, whole('m2', text('Hello there'))],
    ['Hello there'],
  ],
  [
    'what is left when the service is given up',
    [...streamed('m1', 'Hello th'), retry, { ...whole('msg_cut_m1', text('Hello th')), aborted: true }],
    ['Hello th'],
  ],
])('writes down once: %s', (_, messages, texts) => {
  expect(hear([...messages, end()]).parts.map((part) => 'text' in part && part.text)).toEqual(texts)
})

it('shows what tools were given and gave, and goes on whatever its size', () => {
  const content = 'x'.repeat(5_000_000)
  const { parts, events } = hear([whole('m1', call('Write', { content })), result('{"lines": 1}'), end()])
  const [part] = parts as { input: { content: string }; output: unknown }[]
  expect(part!.input.content.length).toBeLessThan(300_000)
  expect(part).toMatchObject({ type: 'dynamic-tool', toolName: 'Write', output: { lines: 1 } })
  expect(events.at(-1)).toEqual({ type: 'turn-complete' })

  const pictures = hear([whole('m1', call('mcp__camera__shoot', {})), result([image]), end()])
  expect(pictures.parts[0]).toMatchObject({
    output: {
      content: [{ type: 'image', data: 'AAAA', mimeType: 'image/png' }],
      metadata: { type: 'mcp', serverName: 'camera', name: 'shoot' },
    },
  })
})

it.each([
  ['a failed request', { is_error: true, api_error_status: 401, result: 'Invalid key' }, 'Invalid key'],
  [
    'a service in trouble',
    {
      is_error: true,
      api_error_status: 503,
      result:
        'API Error: 503 Overloaded. This is a server-side issue, usually temporary — check your gateway.',
    },
    'Overloaded.',
  ],
  [
    'an interruption',
    { subtype: 'error_during_execution', is_error: true, terminal_reason: 'aborted_tools', errors: [] },
    undefined,
  ],
])('knows how a turn ended: %s', (_, outcome, message) => {
  const last = hear([...streamed('m1', 'Hello'), end(outcome)]).events.at(-1)
  expect(last).toMatchObject({ type: 'turn-complete' })
  expect((last as { error?: Error }).error?.message).toBe(message)
})

it.each([
  ['steps', { subtype: 'error_max_turns', is_error: true, errors: ['Too many'] }],
  ['length', { is_error: true, api_error: 'max_output_tokens', result: 'Set a variable' }],
  ['content-filter', { is_error: true, stop_reason: 'refusal', result: 'Read the rules' }],
  ['interrupted', undefined],
])('says that an answer is not complete: %s', (reason, outcome) => {
  const { parts, events } = hear([...streamed('m1', 'Hello'), ...(outcome ? [end(outcome)] : [])], !outcome)
  expect(parts.at(-1)).toMatchObject({ type: 'data-cut', data: { reason } })
  expect(events.at(-1)).toEqual({ type: 'turn-complete' })
})
