import { gzipSync } from 'node:zlib'

import { expect, it, onTestFinished } from 'vitest'

import { testApp } from '@tests/support/testApp'

import { CacheService } from '../../data/CacheService'
import { DbService } from '../../data/db/DbService'
import { PreferenceService } from '../../data/PreferenceService'
import { convertSpan } from './claudeCodeOtlp'
import { prepareTraceEnv } from './OtlpReceiver'
import { TraceStorageService } from './TraceStorageService'

const TRACE = 'ab'.repeat(16)
const ROOT = 'cd'.repeat(8)
const CONTEXT = {
  topicId: 'agent-session:1',
  traceId: TRACE,
  rootSpanId: ROOT,
  sessionId: '1',
  turnId: '2',
  modelName: 'm',
}
const text = (key: string, stringValue: string) => ({ key, value: { stringValue } })

it('what an agent tells stands below its turn, and nobody else is heard', async () => {
  const app = await testApp({ services: { DbService, CacheService, PreferenceService, TraceStorageService } })
  onTestFinished(() => app.stop())
  expect(await prepareTraceEnv(CONTEXT)).toBeUndefined()
  await app.get('PreferenceService').set('app.developer_mode.enabled', true)
  const env = (await prepareTraceEnv(CONTEXT))!
  const [name, value] = env['OTEL_EXPORTER_OTLP_HEADERS']!.split('=')
  const post = async (
    path: string,
    payload: object,
    headers: Record<string, string> = { [name!]: value! },
  ) => {
    const body = gzipSync(JSON.stringify(payload))
    const url = env['OTEL_EXPORTER_OTLP_ENDPOINT']! + path
    const init = { method: 'POST', body, headers: { 'content-encoding': 'gzip', ...headers } }
    return (await fetch(url, init)).status
  }

  const ids = { traceId: TRACE.toUpperCase(), spanId: '12'.repeat(8) }
  const record = {
    ...ids,
    timeUnixNano: '1767225600123456789',
    severityText: 'INFO',
    body: text('', 'Read it').value,
  }
  const logs = { resourceLogs: [{ scopeLogs: [{ logRecords: [record] }] }] }
  const span = {
    ...ids,
    name: 'claude_code.tool',
    startTimeUnixNano: '1767225600000000000',
    endTimeUnixNano: '1767225601000000000',
    attributes: [text('tool_name', 'Read'), { key: 'input_tokens', value: { intValue: '7' } }],
    status: { code: 1 },
  }
  const traces = { resourceSpans: [{ scopeSpans: [{ spans: [span, { name: 'without ids' }] }] }] }
  // Records come before their span is over.
  expect(await post('/v1/logs', logs)).toBe(200)
  expect(await post('/v1/traces', traces)).toBe(200)
  expect(await post('/v1/traces', traces, {})).toBe(401)
  expect(await post('/v1/traces', [] as object, { [name!]: value!, 'content-encoding': 'br' })).toBe(415)

  expect(await app.get('TraceStorageService').getSpans(CONTEXT.topicId, TRACE)).toMatchObject([
    {
      id: ids.spanId,
      parentId: ROOT,
      status: 'OK',
      endTime: 1767225601000,
      attributes: { inputs: { tool_name: 'Read' }, 'zs.agent_turn_id': '2' },
      events: [
        {
          name: 'claude_code.log.info',
          time: [1767225600, 123456789],
          attributes: { 'log.body': 'Read it' },
        },
      ],
      usage: { total_tokens: 7 },
    },
  ])
})

it('the root of a turn has nobody above it', () => {
  const span = { traceId: TRACE, spanId: ROOT, startTimeUnixNano: 'odd' }
  expect(convertSpan(span, {}, () => CONTEXT)).toMatchObject({ parentId: '', name: 'claude_code.span' })
})
