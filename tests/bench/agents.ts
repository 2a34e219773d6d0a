import { spawn } from 'node:child_process'
import { rmSync } from 'node:fs'
import { setTimeout as delay } from 'node:timers/promises'

import { AgentSessionRuntimeService } from '@main/agents/AgentSessionRuntimeService'
import { ClaudeCodeProcessManager } from '@main/agents/claudeCode/ClaudeCodeProcessManager'
import { AiService } from '@main/ai/AiService'
import { AiStreamManager } from '@main/ai/stream/AiStreamManager'
import { WebContentsListener } from '@main/ai/stream/WebContentsListener'
import { IpcApiService } from '@main/core/ipc/IpcApiService'
import { BaseService, Injectable } from '@main/core/lifecycle'
import { agentService } from '@main/data/agent/AgentService'
import { agentSessionService } from '@main/data/agent/AgentSessionService'
import { CacheService } from '@main/data/CacheService'
import { DbService } from '@main/data/db/DbService'
import { modelService } from '@main/data/model/ModelService'
import { PreferenceService } from '@main/data/PreferenceService'
import { providerService } from '@main/data/provider/ProviderService'
import { ApiGatewayService } from '@main/gateway/ApiGatewayService'
import { createCodec } from '@runtime/server/codec'
import { buildAgentSessionTopicId } from '@shared/data/agent'
import type { EndpointType } from '@shared/data/model'

import { freePort } from '../support/freePort'
import { testApp } from '../support/testApp'
import type { Benchmark } from './types'

const SESSIONS = 20
const PIECES_A_SECOND = 50
const SECONDS = 20
const WATCHED_SECONDS = 8

/** In a process of its own, as a real service is. */
const port = await freePort()
const server = spawn(
  process.execPath,
  [
    '--input-type=module',
    '--eval',
    `import { startModelServer } from './tests/modelServer/index.ts'
     const text = Array.from({ length: ${SECONDS * PIECES_A_SECOND} }, (_, index) => 'word' + index + ' ')
     await startModelServer({ port: ${port}, reply: { text, pace: ${1000 / PIECES_A_SECOND} } })`,
  ],
  { stdio: 'inherit' },
)
process.once('exit', () => server.kill())

/** A window that takes every event in the form in which it would leave for it. */
@Injectable('WindowManager')
class Windows extends BaseService {
  private readonly codec = createCodec()
  private readonly window = {
    isDestroyed: () => false,
    page: { send: (channel: string, ...args: unknown[]) => void this.codec.encode(['push', channel, args]) },
  }
  getWindow = () => this.window
  broadcast = (...message: unknown[]) => this.window.page.send(...(message as [string]))
}

const app = await testApp({
  services: {
    DbService,
    CacheService,
    PreferenceService,
    IpcApiService,
    AiService,
    AiStreamManager,
    ApiGatewayService,
    ClaudeCodeProcessManager,
    AgentSessionRuntimeService,
    WindowManager: Windows,
  },
})
process.once('exit', () => rmSync(app.folder, { recursive: true, force: true }))
await app.get('PreferenceService').set('topic.naming.enabled', false)

/** How much of its time the thread is at work while all of them speak, in percent. */
async function measureAgents(endpoint: EndpointType, adapterFamily?: string): Promise<number> {
  const modelId = 'claude-sonnet-4-5'
  providerService.create({
    providerId: endpoint,
    name: 'Mine',
    defaultChatEndpoint: endpoint,
    endpointConfigs: { [endpoint]: { baseUrl: `http://127.0.0.1:${port}`, adapterFamily } },
    apiKeys: [{ id: 'key', key: 'any', isEnabled: true }],
  })
  providerService.update(endpoint, { isEnabled: true })
  modelService.create(modelService.enrichCreateItems([{ providerId: endpoint, modelId }]))
  const { id: agentId } = agentService.createAgentWithId(endpoint, {
    type: 'claude-code',
    model: `${endpoint}::${modelId}`,
  })
  const heard = new Map<string, number>()
  const sessions = Array.from({ length: SESSIONS }, () => {
    const { id } = agentSessionService.create({ agentId, name: '', workspace: { type: 'system' } })
    return { id, topicId: buildAgentSessionTopicId(id) }
  })
  for (const { topicId } of sessions) {
    const listener = new WebContentsListener('window', topicId)
    const tell = listener.onChunk.bind(listener)
    listener.onChunk = (...piece) => {
      if (piece[0].type === 'text-delta') heard.set(topicId, (heard.get(topicId) ?? 0) + 1)
      tell(...piece)
    }
    await app.get('AiStreamManager').dispatch(listener, {
      topicId,
      trigger: 'submit-message',
      userMessageParts: [{ type: 'text', text: 'Talk' }],
    })
  }
  while (heard.size < SESSIONS) await delay(50)
  const count = () => [...heard.values()].reduce((sum, pieces) => sum + pieces, 0)
  const piecesBefore = count()
  // By the thread's own time: other programs on a busy machine must not count, nor what they hold up.
  const before = process.threadCpuUsage()
  await delay(WATCHED_SECONDS * 1000)
  const { user, system } = process.threadCpuUsage(before)
  const pieces = count() - piecesBefore
  await Promise.all(sessions.map(({ id }) => app.get('AgentSessionRuntimeService').closeSession(id)))
  const secondsAPiece = (user + system) / 1e6 / pieces
  return 100 * secondsAPiece * SESSIONS * PIECES_A_SECOND
}

export const benchmarks: Benchmark[] = [
  {
    name: `the main thread at work, while ${SESSIONS} agents speak`,
    unit: '%',
    target: 50,
    run: () => measureAgents('anthropic-messages', 'anthropic'),
  },
  {
    name: 'the same with models that the gateway translates',
    unit: '%',
    target: 50,
    run: () => measureAgents('openai-chat-completions'),
  },
]
