import { z } from 'zod'

import { defineTool } from '../../ai/tools/toolServer'
import { agentService } from '../../data/agent/AgentService'

/** Lets an agent see how it is set up, and change what is its own matter. */
export const createConfigTool = (agentId: string) =>
  defineTool({
    name: 'config',
    description: `Look at or change your own set-up.

- "status" shows your name, model and settings.
- "rename" gives you the \`name\` that the user wants.
- "complete_bootstrap" ends the onboarding; "reset_bootstrap" lets it run again in the next session.`,
    input: z.object({
      action: z.enum(['status', 'rename', 'complete_bootstrap', 'reset_bootstrap']),
      name: z.string().default('').describe('For "rename"'),
    }),
    call({ action, name }) {
      const agent = agentService.getAgent(agentId)
      if (!agent) throw new Error(`Agent not found: ${agentId}`)
      switch (action) {
        case 'status': {
          const { model, configuration } = agent
          const heartbeat_enabled = configuration?.heartbeat_enabled ?? false
          return JSON.stringify({ agentId, name: agent.name, model, heartbeat_enabled }, null, 2)
        }
        case 'rename': {
          if (!name.trim()) throw new Error("'name' is required for rename")
          agentService.updateAgent(agentId, { name: name.trim() })
          return `Agent renamed to "${name.trim()}".`
        }
        case 'complete_bootstrap':
          agentService.updateAgent(agentId, { configuration: { bootstrap_completed: true } })
          return 'Bootstrap completed. Future sessions will use your standard personality.'
        case 'reset_bootstrap':
          agentService.updateAgent(agentId, { configuration: { bootstrap_completed: false } })
          return 'Bootstrap has been reset. The next session will run the onboarding flow.'
      }
    },
  })
