import { spawn } from 'node:child_process'
import { rmSync } from 'node:fs'
import { performance } from 'node:perf_hooks'
import { setTimeout as delay } from 'node:timers/promises'

import { AiService } from '@main/ai/AiService'
import { AiStreamManager } from '@main/ai/stream/AiStreamManager'
import { WebContentsListener } from '@main/ai/stream/WebContentsListener'
import { CacheService } from '@main/data/CacheService'
import { DbService } from '@main/data/db/DbService'
import { PreferenceService } from '@main/data/PreferenceService'
import { modelService } from '@main/data/model/ModelService'
import { providerService } from '@main/data/provider/ProviderService'
import { topicService } from '@main/data/topic/TopicService'
import { IpcApiService } from '@main/core/ipc/IpcApiService'
import { BaseService, Injectable } from '@main/core/lifecycle'
import { createCodec } from '@runtime/server/codec'
import type { StreamChunkPayload } from '@shared/ipc/aiStream'

import { testApp } from '../support/testApp'
import type { Benchmark } from './types'

const TOPICS = 20
/** The model server repeats what was said, 100 words a second. */
const WORDS = 500
const PORT = 4987
const MODEL = 'mine::gpt-4o'

/** Windows that take every event in the form in which it would leave for them. */
@Injectable('WindowManager')
class Windows extends BaseService {
  private readonly codec = createCodec()
  onLeave: (event: unknown) => void = () => {}
  private readonly window = {
    isDestroyed: () => false,
    page: {
      send: (channel: string, ...args: unknown[]) => {
        this.codec.encode(['push', channel, args])
        this.onLeave(args[1])
      },
    },
  }
  getWindow = () => this.window
  broadcast = (...message: unknown[]) => this.window.page.send(...(message as [string]))
}

const server = spawn(process.execPath, ['tests/modelServer/run.ts', '--port', String(PORT)], {
  stdio: 'ignore',
})
process.once('exit', () => server.kill())

const app = await testApp({
  services: {
    DbService,
    CacheService,
    PreferenceService,
    IpcApiService,
    AiService,
    AiStreamManager,
    WindowManager: Windows,
  },
})
process.once('exit', () => rmSync(app.folder, { recursive: true, force: true }))
await app.get('PreferenceService').set('topic.naming.enabled', false)
await app.get('PreferenceService').set('chat.default_model_id', MODEL)
providerService.create({
  providerId: 'mine',
  name: 'Mine',
  defaultChatEndpoint: 'openai-chat-completions',
  endpointConfigs: { 'openai-chat-completions': { baseUrl: `http://127.0.0.1:${PORT}` } },
  apiKeys: [{ id: 'key', key: 'any', isEnabled: true }],
})
providerService.update('mine', { isEnabled: true })
modelService.create(modelService.enrichCreateItems([{ providerId: 'mine', modelId: 'gpt-4o' }]))

/** Has the model repeat its words; resolves when all of it is stored. */
async function talk(words: number): Promise<void> {
  const manager = app.get('AiStreamManager')
  const { id: topicId } = topicService.create({})
  const text = Array.from({ length: words }, (_, index) => `w${index}`).join(' ')
  await manager.dispatch(new WebContentsListener('window', topicId), {
    topicId,
    trigger: 'submit-message',
    userMessageParts: [{ type: 'text', text }],
  })
  while (manager.listActiveWork().some(({ id }) => id === topicId)) await delay(50)
}

/** From a piece's arrival in this process to the moment at which its event is ready to leave. */
async function measureRoad(): Promise<number> {
  const arrivals = new Map<string, number>()
  const times: number[] = []
  const { fetch } = globalThis
  const note = new TextDecoder()
  globalThis.fetch = async (...request) => {
    const response = await fetch(...request)
    const noted = new TransformStream<Uint8Array, Uint8Array>({
      transform: (bytes, controller) => {
        for (const [word] of note.decode(bytes).matchAll(/\bw\d+/g)) arrivals.set(word, performance.now())
        controller.enqueue(bytes)
      },
    })
    return new Response(response.body?.pipeThrough(noted), response)
  }
  app.get('WindowManager').onLeave = (event) => {
    const { chunk } = (event ?? {}) as Partial<StreamChunkPayload>
    const arrival = chunk?.type === 'text-delta' ? arrivals.get(chunk.delta.trim()) : undefined
    if (arrival !== undefined) times.push(performance.now() - arrival)
  }
  await talk(WORDS)
  globalThis.fetch = fetch
  app.get('WindowManager').onLeave = () => {}
  if (times.length < WORDS / 2) throw new Error(`Only ${times.length} of ${WORDS} pieces were seen`)
  return times.toSorted((a, b) => a - b)[Math.floor(times.length / 2)]!
}

/** By the thread's own time: other programs on a busy machine must not count. */
async function measureLoad(): Promise<number> {
  const start = performance.now()
  const before = process.threadCpuUsage()
  await Promise.all(Array.from({ length: TOPICS }, () => talk(WORDS)))
  const { user, system } = process.threadCpuUsage(before)
  return (user + system) / 10 / (performance.now() - start)
}

// The model SDK loads with the first request.
await delay(1000)
await talk(1)

export const benchmarks: Benchmark[] = [
  {
    name: 'from a piece of an answer to its event for the window (median)',
    unit: 'ms',
    target: 2,
    run: measureRoad,
  },
  {
    name: `main thread busy while ${TOPICS} topics answer, 100 pieces a second each`,
    unit: '%',
    target: 50,
    run: measureLoad,
  },
]
