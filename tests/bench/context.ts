import { rmSync } from 'node:fs'
import { performance } from 'node:perf_hooks'
import { setImmediate as nextTurn, setTimeout as delay } from 'node:timers/promises'

import { jsonSchema } from 'ai'

import { AiService } from '@main/ai/AiService'
import { AiStreamManager } from '@main/ai/stream/AiStreamManager'
import { nullStreamListener } from '@main/ai/stream/StreamListener'
import { registry } from '@main/ai/tools/ToolRegistry'
import { CacheService } from '@main/data/CacheService'
import { DbService } from '@main/data/db/DbService'
import { messageService } from '@main/data/message/MessageService'
import { modelService } from '@main/data/model/ModelService'
import { PreferenceService } from '@main/data/PreferenceService'
import { providerService } from '@main/data/provider/ProviderService'
import { topicService } from '@main/data/topic/TopicService'
import { FileManager } from '@main/files/FileManager'
import { JobManager } from '@main/services/jobs/JobManager'
import { PowerService } from '@main/services/power/PowerService'
import { SchedulerService } from '@main/services/scheduler/SchedulerService'

import type { MessagePart } from '@shared/data/message'

import { testApp } from '../support/testApp'
import type { Benchmark } from './types'

const FRAME_MS = 16
const MESSAGES = 1000
const OUTPUTS = 150
const OUTPUT_CHARS = 50_000
const CALLS_AT_ONCE = 10

const app = await testApp({
  services: {
    DbService,
    CacheService,
    PreferenceService,
    SchedulerService,
    PowerService,
    JobManager,
    FileManager,
    AiService,
    AiStreamManager,
  },
})
process.once('exit', () => rmSync(app.folder, { recursive: true, force: true }))
await app.get('PreferenceService').set('topic.naming.enabled', false)
await app.get('PreferenceService').set('chat.default_model_id', 'mine::gpt-4o')
providerService.create({
  providerId: 'mine',
  name: 'Mine',
  defaultChatEndpoint: 'openai-chat-completions',
  endpointConfigs: { 'openai-chat-completions': { baseUrl: 'http://model.test' } },
})
providerService.update('mine', { isEnabled: true })
modelService.create(modelService.enrichCreateItems([{ providerId: 'mine', modelId: 'gpt-4o' }]))
modelService.update('mine', 'gpt-4o', { contextWindow: 1_000_000 })

// ---- the model, in this very process ----------------------------------------------------------------------

let calls: number[] = []
/** The pieces of the next answers; they leave the model one after the other. */
let answers: object[][] = []
globalThis.fetch = async () => {
  calls.push(performance.now())
  const deltas = answers.shift() ?? [{ content: 'Well.' }]
  const finish_reason = 'tool_calls' in deltas[0]! ? 'tool_calls' : 'stop'
  const choices = [...deltas.map((delta) => ({ delta })), { delta: {}, finish_reason }]
  const encoder = new TextEncoder()
  const body = new ReadableStream<Uint8Array>({
    async pull(controller) {
      await nextTurn()
      const choice = choices.shift()
      const event = choice ? JSON.stringify({ id: 'a', choices: [{ index: 0, ...choice }] }) : '[DONE]'
      controller.enqueue(encoder.encode(`data: ${event}\n\n`))
      if (!choice) controller.close()
    },
  })
  return new Response(body, { headers: { 'content-type': 'text/event-stream' } })
}

async function say(topicId: string): Promise<void> {
  const manager = app.get('AiStreamManager')
  await manager.dispatch(nullStreamListener, {
    topicId,
    trigger: 'submit-message',
    userMessageParts: [{ type: 'text', text: 'And now?' }],
  })
  while (manager.listActiveWork().length > 0) await delay(5)
}

// ---- what is measured -------------------------------------------------------------------------------------

async function measureStart(): Promise<number> {
  const { id: topicId } = topicService.create({})
  const text = 'Something was said about the weather in Lisbon, and whether to take a coat. '.repeat(5)
  let parentId: string | undefined
  for (let index = 0; index < MESSAGES; index += 1) {
    const role = index % 2 ? 'assistant' : 'user'
    const parts: MessagePart[] = [{ type: 'text', text }]
    parentId = messageService.create(topicId, { role, parentId, data: { parts }, status: 'success' }).id
  }
  const times: number[] = []
  for (let round = 0; round < 9; round += 1) {
    calls = []
    const start = performance.now()
    await say(topicId)
    times.push(calls[0]! - start)
  }
  return times.toSorted((a, b) => a - b)[4]!
}

/** By the thread's own time: other programs on a busy machine must not count. */
async function measureLongestTurn(work: () => Promise<void>): Promise<number> {
  let longest = 0
  let isOver = false
  let before = process.threadCpuUsage()
  const watch = () => {
    const { user, system } = process.threadCpuUsage(before)
    longest = Math.max(longest, (user + system) / 1000)
    before = process.threadCpuUsage()
    if (!isOver) setImmediate(watch)
  }
  setImmediate(watch)
  await work()
  isOver = true
  return longest
}

async function measureOutputs(): Promise<number> {
  const outputs = Array.from({ length: OUTPUTS }, (_, index) =>
    Buffer.from(`${index} `.repeat(OUTPUT_CHARS).slice(0, OUTPUT_CHARS)).toString(),
  )
  registry.register({
    name: 'dump',
    namespace: 'test',
    description: '',
    defer: 'never',
    applies: () => true,
    tool: {
      inputSchema: jsonSchema({ type: 'object' }),
      // They come over the network, one after the other.
      execute: async () => {
        const output = outputs.pop()
        await delay(outputs.length % CALLS_AT_ONCE)
        return output
      },
    },
  })
  answers = Array.from({ length: OUTPUTS / CALLS_AT_ONCE }, (_, step) =>
    Array.from({ length: CALLS_AT_ONCE }, (__, index) => {
      const call = { index, id: `call-${step}-${index}`, type: 'function' }
      return { tool_calls: [{ ...call, function: { name: 'dump', arguments: '{}' } }] }
    }),
  )
  const longest = await measureLongestTurn(() => say(topicService.create({}).id))
  registry.deregister('dump')
  return longest
}

// The model SDK loads with the first request.
await say(topicService.create({}).id)

export const benchmarks: Benchmark[] = [
  {
    name: `from a question to the call of the model, after ${MESSAGES} messages (median)`,
    unit: 'ms',
    target: 100,
    run: measureStart,
  },
  {
    name: `longest stop while one answer brings ${OUTPUTS} tool outputs of 50 KB`,
    unit: 'ms',
    target: FRAME_MS,
    run: measureOutputs,
  },
]
