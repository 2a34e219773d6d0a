import { mkdirSync } from 'node:fs'
import path from 'node:path'
import { onTestFinished, vi } from 'vitest'

import type { ChatChunk } from '@shared/ai/chat'
import type { UpdateAgent } from '@shared/data/agent'
import { buildAgentSessionTopicId } from '@shared/data/agent'
import type { MessagePart } from '@shared/data/message'
import type { EndpointType } from '@shared/data/model'

import { AgentSessionRuntimeService } from '@main/agents/AgentSessionRuntimeService'
import { AgentJobsService } from '@main/agents/tasks/AgentJobsService'
import { ClaudeCodeProcessManager } from '@main/agents/claudeCode/ClaudeCodeProcessManager'
import { AiService } from '@main/ai/AiService'
import { nullStreamListener } from '@main/ai/stream/StreamListener'
import { AiStreamManager } from '@main/ai/stream/AiStreamManager'
import { agentService } from '@main/data/agent/AgentService'
import { agentSessionMessageService } from '@main/data/agent/AgentSessionMessageService'
import { agentSessionService } from '@main/data/agent/AgentSessionService'
import { agentWorkspaceService } from '@main/data/agent/AgentWorkspaceService'
import { ChannelManager } from '@main/channels/ChannelManager'
import { IpcApiService } from '@main/core/ipc/IpcApiService'
import { CacheService } from '@main/data/CacheService'
import { DbService } from '@main/data/db/DbService'
import { modelService } from '@main/data/model/ModelService'
import { PreferenceService } from '@main/data/PreferenceService'
import { providerService } from '@main/data/provider/ProviderService'
import { ApiGatewayService } from '@main/gateway/ApiGatewayService'
import { McpCatalogService } from '@main/mcp/McpCatalogService'
import { McpRuntimeService } from '@main/mcp/McpRuntimeService'
import { JobManager } from '@main/services/jobs/JobManager'
import { SchedulerService } from '@main/services/scheduler/SchedulerService'
import { WindowManager } from '@main/services/windows/WindowManager'

import { type ModelServerOptions, startModelServer } from '../modelServer'
import { testApp } from './testApp'

const SERVICES = {
  DbService,
  CacheService,
  PreferenceService,
  AiService,
  AiStreamManager,
  ApiGatewayService,
  IpcApiService,
  WindowManager,
  McpRuntimeService,
  McpCatalogService,
  ClaudeCodeProcessManager,
  AgentSessionRuntimeService,
  SchedulerService,
  JobManager,
  AgentJobsService,
  ChannelManager,
}

/** Agents on a fresh profile, run by the real program, with a model server that answers. */
export async function testAgents(options?: ModelServerOptions) {
  const app = await testApp({ services: SERVICES })
  const server = await startModelServer(options)
  onTestFinished(async () => {
    await app.stop()
    await server.stop()
  })
  // Titles would ask the model server, too.
  await app.get('PreferenceService').set('topic.naming.enabled', false)

  /** A service that speaks one language, with one model. */
  const addModel = (endpoint: EndpointType, modelId: string): string => {
    const providerId = `my-${endpoint}`
    const adapterFamily = endpoint === 'anthropic-messages' ? 'anthropic' : undefined
    providerService.create({
      providerId,
      name: 'Mine',
      defaultChatEndpoint: endpoint,
      endpointConfigs: { [endpoint]: { baseUrl: server.url, adapterFamily } },
      apiKeys: [{ id: 'key-id', key: 'key-of-the-test', isEnabled: true }],
    })
    providerService.update(providerId, { isEnabled: true })
    modelService.create(modelService.enrichCreateItems([{ providerId, modelId }]))
    return `${providerId}::${modelId}`
  }

  const workspace = path.join(app.folder, 'workspace')
  mkdirSync(workspace)
  const { id: agentId } = agentService.createAgentWithId(crypto.randomUUID(), {
    type: 'claude-code',
    name: 'Ada',
    model: addModel('openai-chat-completions', 'gpt-4o'),
  })

  return {
    app,
    server,
    agentId,
    workspace,
    addModel,
    change: (patch: UpdateAgent) => agentService.updateAgent(agentId, patch),
    openSession: () => new TestSession(app, agentId, workspace),
  }
}

type App = Awaited<ReturnType<typeof testApp<typeof SERVICES>>>

class TestSession {
  readonly id: string
  readonly topicId: string
  /** All that was said in it so far. */
  readonly chunks: ChatChunk[] = []

  constructor(
    private readonly app: App,
    agentId: string,
    folder: string,
  ) {
    const { id: workspaceId } = agentWorkspaceService.findOrCreateByPath(folder)
    const workspace = { type: 'user' as const, workspaceId }
    this.id = agentSessionService.create({ agentId, name: '', workspace }).id
    this.topicId = buildAgentSessionTopicId(this.id)
  }

  /** `headless`: as a channel or a task would. */
  say(text: string, { headless = false } = {}) {
    const userMessageParts: MessagePart[] = [{ type: 'text', text }]
    const request = { topicId: this.topicId, trigger: 'submit-message' as const, userMessageParts, headless }
    const listener = { ...nullStreamListener, onChunk: (chunk: ChatChunk) => void this.chunks.push(chunk) }
    return this.app.get('AiStreamManager').dispatch(listener, request)
  }

  /** Answers the last question about a tool. */
  untilAsked = () =>
    vi.waitFor(() => {
      const request = this.chunks.findLast((chunk) => chunk.type === 'tool-approval-request')
      if (!request) throw new Error('Nobody has asked yet')
      return request
    })

  /** Allows the last one. */
  async approve(): Promise<void> {
    const { approvalId } = await this.untilAsked()
    await this.app.get('AiService').respondToolApproval({ approvalId, approved: true }, null)
  }

  stop = (): void => this.app.get('AiStreamManager').abort(this.topicId, 'user-requested')

  /** Answers the messages of the session once none is on its way. */
  untilQuiet = () =>
    vi.waitFor(() => {
      const { status } = this.app.get('CacheService').getShared(`topic.stream.statuses.${this.topicId}`) ?? {}
      if (status === 'pending' || status === 'streaming') throw new Error(`The session is still "${status}"`)
      return this.read()
    })

  /** The oldest first. */
  read = () => agentSessionMessageService.listSessionMessages(this.id).items.toReversed()
}
