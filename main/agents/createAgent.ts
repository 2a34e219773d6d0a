import type { Agent, CreateAgent } from '@shared/data/agent'

import { application } from '../core/application'
import { loggerService } from '../core/logger'
import { agentService } from '../data/agent/AgentService'
import { createAgentDataDirectory, removeAgentDataDirectory } from './dataDirectory'

const logger = loggerService.withContext('CreateAgent')

/** With the folder that will be its memory: both or neither. */
export async function createAgent(input: CreateAgent): Promise<Agent> {
  const id = crypto.randomUUID()
  const root = application.getPath('feature.agents.data')
  await createAgentDataDirectory(root, id)
  try {
    return agentService.createAgentWithId(id, input)
  } catch (error) {
    await removeAgentDataDirectory(root, id).catch((failure: unknown) =>
      logger.warn('Failed to roll back agent data directory after database create failure', { id, failure }),
    )
    throw error
  }
}
