import type { CursorPage } from '@shared/data/api/define'
import type { Message } from '@shared/data/message'
import {
  type AiUsageCaptureInput,
  type AiUsageRecord,
  createAiUsageCaptureContext,
  type UsageInvocation,
  type UsageStatistics,
  type UsageTimelinePoint,
} from '@shared/data/usage'
import { testApi } from '@tests/support/testApi'
import { describe, expect, it } from 'vitest'

import { messageService } from '../message/MessageService'
import { topicService } from '../topic/TopicService'
import { aiUsageRecordService as service } from './AiUsageRecordService'

const NOON = new Date(2024, 2, 6, 12).getTime()
const DAY = 24 * 60 * 60 * 1000
let lastRequest = 0

const PRICING = {
  input: { perMillionTokens: 3, currency: 'USD' },
  output: { perMillionTokens: 15, currency: 'USD' },
}

const call = (
  context: Partial<AiUsageCaptureInput> = {},
  invocation: Partial<UsageInvocation> = {},
): UsageInvocation => ({
  requestId: `request-${(lastRequest += 1)}`,
  context: createAiUsageCaptureContext({
    providerId: 'openai',
    providerName: 'OpenAI',
    modelId: 'gpt-4o',
    pricing: PRICING,
    ...context,
  }),
  modality: 'language',
  usage: { inputTokens: 1000, outputTokens: 500, totalTokens: 1500 },
  completedAt: NOON,
  ...invocation,
})

function createAnswer(): Message {
  const { id: topicId } = topicService.create({ name: 'Talk' })
  return messageService.createUserMessageWithPlaceholders({
    topicId,
    userMessage: { mode: 'new', data: { parts: [{ type: 'text', text: 'Hi' }] } },
    placeholders: [{ role: 'assistant', status: 'pending', data: { parts: [] } }],
  }).placeholders[0]!
}

describe('recording', () => {
  it('shows in a message what its calls took, and keeps the timing that the runtime noted', async () => {
    await testApi()
    const { id } = createAnswer()
    const messageRef = { kind: 'chat', id } as const
    const metrics = { timeFirstTokenMs: 1000, timeCompletionMs: 6000 }
    const first = call({ messageRef }, { metrics })
    service.recordInvocations([first, call({ messageRef, pricing: null })])
    service.recordInvocation(first)

    const runtimeTiming = { startedAt: 1, completedAt: 2, spans: [] }
    const data = { parts: [{ type: 'text' as const, text: 'Hello' }] }
    const runtimeStats = { runtimeTiming, contextTokens: 1500, inputTokens: 7 }
    messageService.finalizeAssistantMessage(id, { data, status: 'success', runtimeStats })
    expect(messageService.getById(id).stats).toEqual({
      runtimeTiming,
      contextTokens: 1500,
      inputTokens: 2000,
      outputTokens: 1000,
      totalTokens: 3000,
      requestCount: 2,
      estimatedRequestCount: 0,
      unpricedRequestCount: 1,
      costs: [
        {
          currency: 'USD',
          amount: expect.closeTo(0.0105) as number,
          providerReportedRequestCount: 0,
          computedRequestCount: 1,
        },
      ],
      providerPerformance: { measuredOutputTokens: 500, generationDurationMs: 5000 },
    })
  })

  it('loses only the call whose count makes no sense', async () => {
    const api = await testApi()
    service.recordInvocations([call(), call({}, { usage: { inputTokens: NaN } }), call()])
    const { items } = await api.get<CursorPage<AiUsageRecord>>('/ai-usage-records')
    expect(items).toHaveLength(2)
  })

  it('keeps of a key only what tells it apart, and believes a cost only from services that know it', async () => {
    const api = await testApi()
    const providerCost = { amount: 0.02, currency: 'CNY', breakdown: { prompt: 0.01, completion: 0.009 } }
    const key = { attribution: 'explicit', id: 'key-id', masked: 'abcd****wxyz' } as const
    service.recordInvocations([
      call({ trustProviderReportedCost: true, credentialReceipt: key }, { providerCost }),
      call({ credentialReceipt: { attribution: 'auth', method: 'iam-aws' } }, { providerCost }),
    ])
    const { items } = await api.get<CursorPage<AiUsageRecord>>('/ai-usage-records', {
      query: { sortOrder: 'asc' },
    })
    expect(items).toMatchObject([
      {
        apiKeyId: 'key-id',
        apiKeyMasked: 'abcd****wxyz',
        cost: 0.02,
        costSource: 'provider',
        costBreakdown: null,
      },
      { apiKeyId: null, authMethod: 'iam-aws', costCurrency: 'USD', costSource: 'computed' },
    ])
  })
})

describe('the list', () => {
  it.each([
    { sortBy: 'cost', sortOrder: 'asc', order: [100, 200, 300, undefined] },
    { sortBy: 'cost', sortOrder: 'desc', order: [300, 200, 100, undefined] },
    { sortBy: 'createdAt', sortOrder: 'desc', order: [undefined, 300, 200, 100] },
  ])('goes by $sortBy, $sortOrder, page by page', async ({ sortBy, sortOrder, order }) => {
    const api = await testApi()
    const calls = [100, 200, 300, undefined].map((inputTokens, index) =>
      call({}, { usage: inputTokens ? { inputTokens } : undefined, completedAt: NOON + index }),
    )
    service.recordInvocations(calls)
    const seen: unknown[] = []
    let cursor: string | undefined = 'no cursor at all'
    while (cursor) {
      const query: object = { sortBy, sortOrder, cursor, limit: 1 }
      const page: CursorPage<AiUsageRecord> = await api.get('/ai-usage-records', { query: { ...query } })
      seen.push(...page.items.map((item) => item.inputTokens ?? undefined))
      cursor = page.nextCursor
    }
    expect(seen).toEqual(order)
  })
})

describe('statistics', () => {
  const yuan = {
    input: { perMillionTokens: 1, currency: 'CNY' },
    output: { perMillionTokens: 1, currency: 'CNY' },
  }

  it('ranks groups, sums the rest, and mixes no currencies', async () => {
    const api = await testApi()
    service.recordInvocations([
      call(),
      call(),
      call({ modelId: 'o3', pricing: yuan }),
      call({ modelId: 'o4', pricing: null }, { usage: { inputTokens: 10 } }),
      call({ modelId: 'old' }, { completedAt: NOON - 40 * DAY }),
    ])
    const query = { groupBy: 'model', metric: 'totalTokens', limit: 1, from: NOON - DAY, to: NOON + DAY }
    const { buckets, totals, other, currencies } = await api.get<UsageStatistics>('/ai-usage-records/stats', {
      query,
    })
    expect(currencies).toEqual(['USD', 'CNY'])
    expect(buckets).toMatchObject([{ modelId: 'gpt-4o', providerName: 'OpenAI', totalTokens: 3000 }])
    expect(buckets[0]!.totalCost).toBeCloseTo(0.021)
    expect(totals).toMatchObject({ costCurrency: 'USD', requestCount: 4, unpricedRequestCount: 1 })
    expect(totals.totalCost).toBeCloseTo(0.021)
    expect(other).toMatchObject({ totalTokens: 1510, recordCount: 2, unpricedRequestCount: 1 })
  })

  it('lays the greatest groups out by day and the others beside them', async () => {
    const api = await testApi()
    const source = { type: 'assistant', id: 'a', name: 'Ann' }
    service.recordInvocations([
      call({ source }),
      call({ source }, { completedAt: NOON + DAY }),
      call({}, { completedAt: NOON + DAY, usage: { inputTokens: 10 } }),
    ])
    const read = (limit: number) =>
      api.get<UsageTimelinePoint[]>('/ai-usage-records/timeline', { query: { groupBy: 'source', limit } })
    expect(await read(1)).toMatchObject([
      { date: '2024-03-06', sourceName: 'Ann', totalTokens: 1500 },
      { date: '2024-03-07', sourceName: 'Ann', totalTokens: 1500 },
      { date: '2024-03-07', isOther: true, totalTokens: 10 },
    ])
    expect(await read(2)).toContainEqual(expect.objectContaining({ sourceId: null, totalTokens: 10 }))
  })
})
