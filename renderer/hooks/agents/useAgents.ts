import type { Agent, CreateAgent, UpdateAgent } from '@shared/data/agent'
import { useMemo } from 'react'

import { ipcApi } from '@renderer/services/ipcApi'

import { useInvalidateCache, useMutation, useQuery } from '../dataApi'

const LIST_LIMIT = 500
const NO_AGENTS: readonly Agent[] = Object.freeze([])

interface AgentListOptions {
  enabled?: boolean
  search?: string
}

/** The agents in the user's order. Their secrets are masked: to edit an agent, read it with `useAgent`. */
export function useAgents({ enabled = true, search }: AgentListOptions = {}) {
  const { data, isLoading, isRefreshing, error, refetch } = useQuery('/agents', {
    query: { limit: LIST_LIMIT, ...(search && { search }) },
    enabled,
  })
  return { agents: data?.items ?? NO_AGENTS, isLoading, isRefreshing, error, refetch }
}

/** One agent with all its data, including its secrets. */
export function useAgent(agentId: string | null | undefined) {
  const { data, isLoading, error, refetch } = useQuery('/agents/:agentId', {
    params: { agentId: agentId ?? '' },
    enabled: Boolean(agentId),
    fetchOptions: { keepPreviousData: false },
  })
  return { agent: data, isLoading, error, refetch }
}

const changed = ['/agents', '/agents/*']

/** Functions that change agents. They reject with the data API's error and are stable between renders. */
export function useAgentMutations() {
  const { trigger: update } = useMutation('PATCH', '/agents/:agentId', {
    // The list of skills also says for which agents a skill is enabled.
    refresh: ({ args }) => (args.body?.skillUpdates ? [...changed, '/skills'] : changed),
  })
  const { trigger: remove } = useMutation('DELETE', '/agents/:agentId', { refresh: [...changed, '/pins'] })
  const invalidate = useInvalidateCache()

  return useMemo(
    () => ({
      async createAgent(agent: CreateAgent): Promise<Agent> {
        const created = await ipcApi.request('ai.agent.create', agent)
        await invalidate(changed)
        return created
      },
      updateAgent: (agentId: string, patch: UpdateAgent): Promise<Agent> =>
        update({ params: { agentId }, body: patch }),
      deleteAgent: (agentId: string, query: { deleteSessions?: boolean } = {}) =>
        remove({ params: { agentId }, query }),
    }),
    [update, remove, invalidate],
  )
}
