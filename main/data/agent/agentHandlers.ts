import type { Agent } from '@shared/data/agent'
import { agentApi } from '@shared/data/api/agents'
import { DataApiErrorFactory } from '@shared/data/api/errors'

import { implementApi } from '../api/implementApi'
import { maskValues } from '../db/secretValues'
import { agentService } from './AgentService'
import { agentSessionService } from './AgentSessionService'
import { agentWorkspaceService } from './AgentWorkspaceService'

export const agentHandlers = implementApi(agentApi, {
  '/agents': {
    GET: ({ query }) => {
      const { agents, total } = agentService.listAgents(query)
      return { items: agents.map(maskSecrets), total }
    },
  },
  '/agents/order:batch': { PATCH: ({ body }) => agentService.reorderBatch(body.moves) },
  '/agents/:agentId': {
    GET: ({ params: { agentId } }) => orNotFound(agentId, agentService.getAgent(agentId)),
    PATCH: ({ params: { agentId }, body }) =>
      maskSecrets(orNotFound(agentId, agentService.updateAgent(agentId, body))),
    DELETE: ({ params, query }) => agentService.deleteAgent(params.agentId, query),
  },
  '/agents/:id/order': { PATCH: ({ params, body }) => agentService.reorder(params.id, body) },
  '/agent-workspaces': {
    GET: () => agentWorkspaceService.list(),
    POST: ({ body: { path, name } }) => agentWorkspaceService.findOrCreateByPath(path, { name }),
  },
  '/agent-workspaces/order:batch': { PATCH: ({ body }) => agentWorkspaceService.reorderBatch(body.moves) },
  '/agent-workspaces/:id': {
    PATCH: ({ params, body }) => agentWorkspaceService.update(params.id, body),
    DELETE: ({ params }) => agentSessionService.deleteWorkspaceCascade(params.id),
  },
  '/agent-workspaces/:id/order': {
    PATCH: ({ params, body }) => agentWorkspaceService.reorder(params.id, body),
  },
})

function orNotFound(id: string, agent: Agent | null): Agent {
  if (!agent) throw DataApiErrorFactory.notFound('Agent', id)
  return agent
}

function maskSecrets(agent: Agent): Agent {
  const { configuration } = agent
  if (!configuration?.env_vars) return agent
  return { ...agent, configuration: { ...configuration, env_vars: maskValues(configuration.env_vars) } }
}
