import { expect, it, onTestFinished } from 'vitest'

import type { ChatMessage } from '@shared/ai/chat'
import type { SpanEntity } from '@shared/ai/spanEntity'
import { testApp } from '@tests/support/testApp'

import { CacheService } from '../../data/CacheService'
import { DbService } from '../../data/db/DbService'
import { PreferenceService } from '../../data/PreferenceService'
import { onDidEndSpan, startSpan, withActiveSpan } from './spans'
import {
  applyTurnInputAttributes,
  applyTurnOutputAttributes,
  deriveRootSpanId,
  endTurnRootSpansWithError,
  startAiChildTurnSpan,
} from './turnSpans'

async function record(isDeveloper: boolean): Promise<SpanEntity[]> {
  const app = await testApp({ services: { DbService, CacheService, PreferenceService } })
  onTestFinished(() => app.stop())
  app.get('PreferenceService').set('app.developer_mode.enabled', isDeveloper)
  const ended: SpanEntity[] = []
  onTestFinished(onDidEndSpan((entity) => ended.push(entity)))
  return ended
}

const TRACE = 'a'.repeat(32)
const startTurn = () =>
  startAiChildTurnSpan('ai.turn', { attributes: { 'zs.role': 'assistant' } }, { topicId: 't' }, TRACE)

it('shows the turns of a conversation side by side, with what was said in them', async () => {
  const ended = await record(true)
  const [first, second] = [startTurn(), startTurn()]
  const say = (role: 'user' | 'assistant', text: string): ChatMessage => ({
    id: role,
    role,
    parts: [{ type: 'text', text }],
  })
  const messages = [say('user', 'Hello')]
  applyTurnInputAttributes(first.rootSpan, { operation: 'chat', topicId: 't', messages, modelId: 'p::m' })
  applyTurnOutputAttributes(first.rootSpan, say('assistant', 'Hi'))
  withActiveSpan(second.rootSpan, () => startSpan('inside')).end()
  first.end()
  second.end('aborted')
  first.end('error', new Error('too late'))

  const [inside, ok, aborted, ...more] = ended
  expect(inside!.parentId).toBe(second.rootSpanId)
  expect(ok).toMatchObject({
    traceId: TRACE,
    parentId: deriveRootSpanId(TRACE),
    status: 'OK',
    attributes: { inputs: 'Hello', outputs: 'Hi', 'gen_ai.request.model': 'm', 'zs.role': 'assistant' },
  })
  expect(ok!.attributes).not.toHaveProperty('zs.tool_calls')
  expect(aborted).toMatchObject({ parentId: ok!.parentId, status: 'ERROR', events: [] })
  expect(more).toEqual([])
})

it('ends turns that never began with the reason, without its keys', async () => {
  const ended = await record(true)
  endTurnRootSpansWithError([startTurn()], new Error('Refused: sk-proj-abcdefghijklmnop'))
  expect(ended).toMatchObject([{ status: 'ERROR', events: [{ name: 'exception' }] }])
  expect(JSON.stringify(ended)).not.toContain('abcdefgh')
})

it('records nothing for those who are no developers', async () => {
  const ended = await record(false)
  startTurn().end()
  expect(ended).toEqual([])
})
