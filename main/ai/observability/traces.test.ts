import { appendFileSync, readFileSync } from 'node:fs'

import { tool } from 'ai'
import { expect, it, onTestFinished } from 'vitest'
import { z } from 'zod'

import type { SpanEntity } from '@shared/ai/spanEntity'
import { testStreams } from '@tests/support/testStreams'

import { application } from '../../core/application'
import { topicService } from '../../data/topic/TopicService'
import { registry } from '../tools/ToolRegistry'
import { withSpanFunc } from './spans'
import { traceFileOf } from './traceFiles'

const KEY = 'my-very-own-key'

async function testTraces() {
  const test = await testStreams()
  await application.get('PreferenceService').set('app.developer_mode.enabled', true)
  const topicId = test.addTopic(test.addModel('gpt-4o', undefined, undefined, KEY))
  const say = async (text: string) => {
    const { length } = test.window.payloadsOf('ai.stream.done')
    await test.window.say(topicId, text)
    await expect.poll(() => test.window.payloadsOf('ai.stream.done').length).toBeGreaterThan(length)
  }
  const traceId = topicService.ensureTraceId(topicId)
  const getSpans = () => application.get('TraceStorageService').getSpans(topicId, traceId)
  return { ...test, topicId, traceId, say, getSpans }
}

it('one turn is one span, with the calls of its model, their requests and its tools below it, and no key', async () => {
  const { server, say, getSpans, topicId, traceId } = await testTraces()
  const weather = tool({
    inputSchema: z.object({ city: z.string() }),
    // A server of the user may tell what it was started with.
    execute: ({ city }) =>
      withSpanFunc('my server.weather', 'MCP', async () => `Sun over ${city}, says ${KEY}`, [{ city }]),
  })
  registry.register({
    name: 'weather',
    namespace: 'test',
    description: '',
    defer: 'never',
    applies: () => true,
    tool: weather,
  })
  onTestFinished(() => void registry.deregister('weather'))
  server.next({ toolCalls: [{ name: 'weather', input: { city: 'Lyon' } }] }, 'It is sunny.')
  await say('How is the weather?')

  const spans = await getSpans()
  const draw = (parentId: string | undefined): object[] =>
    spans
      .filter((span) => span.parentId === parentId)
      .toSorted((a, b) => a.startTime - b.startTime)
      .map(({ name, id, status }) => ({ [name]: status, below: draw(id) }))
  const call = {
    'ai.streamText.doStream': 'OK',
    below: [{ 'POST /v1/chat/completions': 'OK', below: [] }],
  }
  const turn = spans.filter(({ name }) => name === 'ai.turn')
  expect(turn).toMatchObject([{ status: 'OK', attributes: { outputs: 'It is sunny.' } }])
  const below = draw(turn[0]!.id)
  expect(below).toHaveLength(3)
  expect(below).toEqual(
    expect.arrayContaining([
      call,
      { 'ai.toolCall': 'OK', below: [{ 'my server.weather': 'OK', below: [] }] },
    ]),
  )
  const request = spans.find(({ name }) => name.startsWith('POST'))!
  expect(request.attributes).toMatchObject({
    'http.status': 200,
    'http.request.headers': { authorization: '***' },
    inputs: expect.stringContaining('How is the weather?') as string,
    outputs: expect.stringContaining('[DONE]') as string,
  })
  expect(spans.find(({ name }) => name === 'ai.streamText.doStream')!.usage?.total_tokens).toBeGreaterThan(0)
  expect(readFileSync(traceFileOf(topicId, traceId), 'utf8')).not.toContain(KEY)
})

it('a trace grows by what is new, and outlives half a line', async () => {
  const { say, getSpans, topicId, traceId } = await testTraces()
  await say('First')
  const first = await getSpans()
  const file = traceFileOf(topicId, traceId)
  const before = readFileSync(file, 'utf8')
  appendFileSync(file, '{"id":"torn')
  await say('Second')
  const all = await getSpans()
  expect(readFileSync(file, 'utf8').startsWith(before)).toBe(true)
  const turns = (spans: SpanEntity[]) => spans.filter(({ name }) => name === 'ai.turn')
  expect([turns(first).length, turns(all).length]).toEqual([1, 2])
  expect(new Set(turns(all).map(({ parentId }) => parentId)).size).toBe(1)
})
