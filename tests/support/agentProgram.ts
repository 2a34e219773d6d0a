import path from 'node:path'

import { app as runtime } from '@runtime'

import { buildAgentSessionTopicId } from '@shared/data/agent'

import { AiService } from '@main/ai/AiService'
import { AiStreamManager } from '@main/ai/stream/AiStreamManager'
import { nullStreamListener } from '@main/ai/stream/StreamListener'
import { application } from '@main/core/application'
import { LifecycleManager, Phase } from '@main/core/lifecycle'
import { agentService } from '@main/data/agent/AgentService'
import { agentSessionMessageService } from '@main/data/agent/AgentSessionMessageService'
import { agentSessionService } from '@main/data/agent/AgentSessionService'
import { CacheService } from '@main/data/CacheService'
import { DbService } from '@main/data/db/DbService'
import { modelService } from '@main/data/model/ModelService'
import { PreferenceService } from '@main/data/PreferenceService'
import { providerService } from '@main/data/provider/ProviderService'
import { ApiGatewayService } from '@main/gateway/ApiGatewayService'
import { AgentSessionRuntimeService } from '@main/agents/AgentSessionRuntimeService'
import { ClaudeCodeProcessManager } from '@main/agents/claudeCode/ClaudeCodeProcessManager'

/**
 * A small program with an agent, for tests that must see it die: `program.js <folder> <model server> begin` asks the agent
 * something and says so when it wants to use a tool; `… go-on` says something more in the same session and tells what is
 * stored in the end.
 */
const [folder, baseUrl, task] = process.argv.slice(2) as [string, string, 'begin' | 'go-on']

for (const name of ['home', 'appData', 'userData', 'temp', 'logs'] as const) {
  runtime.setPath(name, path.join(folder, name))
}
application.initPathRegistry()
application.registerAll({
  DbService,
  CacheService,
  PreferenceService,
  AiService,
  AiStreamManager,
  ApiGatewayService,
  ClaudeCodeProcessManager,
  AgentSessionRuntimeService,
})
const lifecycle = LifecycleManager.getInstance()
await lifecycle.startPhase(Phase.BeforeReady)
await lifecycle.startPhase(Phase.WhenReady)
await application.get('PreferenceService').set('topic.naming.enabled', false)

const { promise: isOver, resolve: end } = Promise.withResolvers<void>()
const say = (sessionId: string, text: string) =>
  application.get('AiStreamManager').dispatch(
    {
      ...nullStreamListener,
      onChunk({ type }) {
        if (type === 'tool-approval-request') process.stdout.write('asked')
      },
      onDone: () => end(),
      onPaused: () => end(),
      onError: () => end(),
    },
    {
      topicId: buildAgentSessionTopicId(sessionId),
      trigger: 'submit-message',
      userMessageParts: [{ type: 'text', text }],
    },
  )

if (task === 'begin') {
  const providerId = 'mine'
  providerService.create({
    providerId,
    name: 'Mine',
    defaultChatEndpoint: 'openai-chat-completions',
    endpointConfigs: { 'openai-chat-completions': { baseUrl } },
  })
  providerService.update(providerId, { isEnabled: true })
  modelService.create(modelService.enrichCreateItems([{ providerId, modelId: 'gpt-4o' }]))
  const { id: agentId } = agentService.createAgentWithId('ada', {
    type: 'claude-code',
    model: 'mine::gpt-4o',
  })
  await say(
    agentSessionService.create({ agentId, name: '', workspace: { type: 'system' } }).id,
    'Write a poem',
  )
  await new Promise(() => {})
}

const { id: sessionId } = agentSessionService.getLatestUpdated()!
await say(sessionId, 'Go on')
await isOver
process.stdout.write(JSON.stringify(agentSessionMessageService.listSessionMessages(sessionId).items))
await lifecycle.stopAll()
process.exit()
