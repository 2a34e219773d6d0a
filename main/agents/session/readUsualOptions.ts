import { agentService } from '../../data/agent/AgentService'
import { agentSessionService } from '../../data/agent/AgentSessionService'
import type { TurnOptions } from './Turn'

/** How the next message of a session will be answered unless its writer chooses otherwise. Undefined where nobody can. */
export function readUsualOptions(sessionId: string): TurnOptions | undefined {
  const { agentId } = agentSessionService.getById(sessionId)
  const agent = agentId ? agentService.getAgent(agentId) : null
  if (!agent?.model) return undefined
  return {
    modelId: agent.model,
    reasoningEffort: agent.configuration?.reasoning_effort ?? 'default',
    fastMode: false,
  }
}
