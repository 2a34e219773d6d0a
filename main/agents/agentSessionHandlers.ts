import type { agentSessionRoutes } from '@shared/ipc/agentSession'
import type { HandlersOf } from '@shared/ipc/define'

import { application } from '../core/application'
import { createBuiltinAssistantFeedbackSession } from './builtin/builtinAgents'
import { createAgent } from './createAgent'

const runtime = () => application.get('AgentSessionRuntimeService')

export const agentSessionHandlers: HandlersOf<typeof agentSessionRoutes> = {
  'ai.agent.create': createAgent,
  'ai.agent.session.prime': ({ sessionId }) => runtime().primeConnection(sessionId),
  'ai.agent.session.refresh_context_usage': ({ sessionId }) =>
    runtime().refreshContextUsageOnDemand(sessionId),
  'ai.agent.session.stop_background_task': ({ sessionId, taskId }) =>
    runtime().stopBackgroundTask(sessionId, taskId),
  'ai.agent.feedback.create_session': () => createBuiltinAssistantFeedbackSession(),
}
