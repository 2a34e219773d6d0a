import { spawn } from 'node:child_process'
import { rmSync } from 'node:fs'
import { setTimeout as delay } from 'node:timers/promises'

import { AiService } from '@main/ai/AiService'
import { AiStreamManager } from '@main/ai/stream/AiStreamManager'
import { CacheService } from '@main/data/CacheService'
import { DbService } from '@main/data/db/DbService'
import { PreferenceService } from '@main/data/PreferenceService'
import { modelService } from '@main/data/model/ModelService'
import { providerService } from '@main/data/provider/ProviderService'
import { ApiGatewayService } from '@main/gateway/ApiGatewayService'

import { freePort } from '../support/freePort'
import { testApp } from '../support/testApp'
import type { Benchmark } from './types'

const PIECES = 1000
const ROUNDS = 50

/** In a process of its own, as a real service is. */
const serverPort = await freePort()
const service = `http://127.0.0.1:${serverPort}`
const server = spawn(
  process.execPath,
  [
    '--input-type=module',
    '--eval',
    `import { startModelServer } from './tests/modelServer/index.ts'
     const reply = ({ call }) =>
       call.prompt === 'slowly' ? { text: 'word '.repeat(5), pace: 20 } : { text: 'word '.repeat(${PIECES}) }
     await startModelServer({ port: ${serverPort}, reply })`,
  ],
  { stdio: 'inherit' },
)
process.once('exit', () => server.kill())

const services = { DbService, CacheService, PreferenceService, AiService, AiStreamManager, ApiGatewayService }
const app = await testApp({ services })
process.once('exit', () => rmSync(app.folder, { recursive: true, force: true }))
providerService.create({
  providerId: 'mine',
  name: 'Mine',
  defaultChatEndpoint: 'openai-chat-completions',
  endpointConfigs: { 'openai-chat-completions': { baseUrl: service } },
  apiKeys: [{ id: 'key', key: 'any', isEnabled: true }],
})
providerService.update('mine', { isEnabled: true })
// As many as a large service offers.
const items = Array.from({ length: 400 }, (_, index) => ({ providerId: 'mine', modelId: `model-${index}` }))
modelService.create(modelService.enrichCreateItems(items))
const gatewayPort = await freePort()
await app.get('PreferenceService').set('feature.api_gateway.port', gatewayPort)
await app.get('ApiGatewayService').start()
const key = app.get('PreferenceService').get('feature.api_gateway.api_key')
const gateway = `http://127.0.0.1:${gatewayPort}`

/** Milliseconds until the first word, and to the end. */
async function ask(address: string, model: string, content: string) {
  const start = performance.now()
  const response = await fetch(`${address}/v1/chat/completions`, {
    method: 'POST',
    headers: { 'content-type': 'application/json', authorization: `Bearer ${key}` },
    body: JSON.stringify({ model, stream: true, messages: [{ role: 'user', content }] }),
  })
  let first: number | undefined
  for await (const bytes of response.body!) {
    if (Buffer.from(bytes).includes('word')) first ??= performance.now() - start
  }
  if (first === undefined) throw new Error(`No answer, but ${response.status}`)
  return { first, whole: performance.now() - start }
}

/** Of many calls of each kind the quickest counts: whatever else runs on the machine only ever adds to one. */
async function compare(content: string, figure: 'first' | 'whole'): Promise<number> {
  while (!(await fetch(`${service}/v1/models`).catch(() => undefined))) await delay(50)
  const direct: number[] = []
  const through: number[] = []
  for (let round = 0; round < ROUNDS; round += 1) {
    direct.push((await ask(service, 'model-399', content))[figure])
    through.push((await ask(gateway, 'mine:model-399', content))[figure])
  }
  return Math.min(...through) - Math.min(...direct)
}

export const benchmarks: Benchmark[] = [
  {
    name: 'what the gateway adds until the first piece',
    unit: 'ms',
    target: 5,
    run: () => compare('slowly', 'first'),
  },
  {
    name: 'what the gateway adds to each piece',
    unit: 'ms',
    target: 1,
    run: async () => (await compare('at once', 'whole')) / PIECES,
  },
]
