import { rmSync } from 'node:fs'

import { DataApiService } from '@main/data/api/DataApiService'
import { DbService } from '@main/data/db/DbService'
import { modelService } from '@main/data/model/ModelService'
import { topicService } from '@main/data/topic/TopicService'
import { createCodec } from '@runtime/server/codec'
import type { HttpMethod } from '@shared/data/api/define'

import { seedProfile } from '../../tools/seedProfile'
import { testApp } from '../support/testApp'
import type { Benchmark } from './types'

/** A frame: longer, and a window that waits for the answer stutters. */
const FRAME_MS = 16
const WORST_MS = 50
/** Nobody is surprised by a moment here, but nothing else may stutter for long. */
const COPY_MS = 100
const ROUNDS = 60

const codec = createCodec()
const app = await testApp({ services: { DbService, DataApiService } })
process.once('exit', () => rmSync(app.folder, { recursive: true, force: true }))
const longTopicId = seedProfile(app.get('DbService').getDb().$client, {
  topics: 5_000,
  messages: 100_000,
  longestTopic: 2_000,
  textLength: 1_200,
})

async function ask(method: HttpMethod, path: string, input: { params?: object; body?: object } = {}) {
  const start = performance.now()
  const server = app.get('DataApiService').getApiServer()
  const response = await server.handleRequest({ id: '', method, path, ...input } as never)
  codec.encode(['reply', 1, response]) // As it leaves for the window.
  if (response.error) throw new Error(response.error.message)
  return performance.now() - start
}

await ask('POST', '/providers', { body: { providerId: 'mine', name: 'Mine' } })
const models = Array.from({ length: 2000 }, (_, index) => ({ providerId: 'mine', modelId: `model-${index}` }))
modelService.create(modelService.enrichCreateItems(models))

let slowest = 0

async function median(request: () => Promise<number>): Promise<number> {
  const times: number[] = []
  for (let round = 0; round < ROUNDS; round += 1) times.push(await request())
  times.sort((a, b) => a - b)
  slowest = Math.max(slowest, times.at(-1)!)
  return times[ROUNDS / 2]!
}

function copyLongTopic(): Promise<number> {
  const { activeNodeId } = topicService.getById(longTopicId)
  return ask('POST', `/topics/${longTopicId}/duplicate`, { body: { nodeId: activeNodeId } })
}

const figure = (name: string, request: () => Promise<number>): Benchmark => ({
  name,
  unit: 'ms',
  target: FRAME_MS,
  run: () => median(request),
})

export const benchmarks: Benchmark[] = [
  figure('first page of 5,000 topics', () => ask('GET', '/topics', { params: { limit: 50 } })),
  figure('page of 50 messages', () =>
    ask('GET', `/topics/${longTopicId}/messages`, { params: { limit: 50, includeSiblings: true } }),
  ),
  figure('tree of a topic with 2,000 messages', () => ask('GET', `/topics/${longTopicId}/tree`)),
  figure('one message written among 100,000', () =>
    ask('POST', `/topics/${longTopicId}/messages`, {
      body: { role: 'user', data: { parts: [{ type: 'text', text: 'And then?' }] } },
    }),
  ),
  figure('list of 2,000 models', () => ask('GET', '/models')),
  { name: 'slowest of all these', unit: 'ms', target: WORST_MS, run: async () => slowest },
  { name: 'a conversation of 2,000 messages copied', unit: 'ms', target: COPY_MS, run: copyLongTopic },
  {
    name: 'a conversation of 2,000 messages deleted',
    unit: 'ms',
    target: COPY_MS,
    run: () => ask('DELETE', `/topics/${longTopicId}`),
  },
]
