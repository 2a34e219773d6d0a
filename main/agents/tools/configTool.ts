import { z } from 'zod'

import { defineTool } from '../../ai/tools/toolServer'
import { agentService } from '../../data/agent/AgentService'
import {
  addChannel,
  describeChannels,
  reconnectChannel,
  removeChannel,
  updateChannel,
} from './channelActions'

/** Lets an agent see how it is set up, and change what is its own matter. */
export const createConfigTool = (agentId: string) =>
  defineTool({
    name: 'config',
    description: `Look at or change your own set-up.

- "status" shows your name, model and settings.
- "rename" gives you the \`name\` that the user wants.
- "add_channel" connects you to a chat platform: \`type\`, \`name\` and \`config\` with the fields that "status" names.
- "update_channel" changes \`name\`, \`enabled\` or single fields of \`config\` of the channel with \`channel_id\`; "remove_channel" deletes it; "reconnect_channel" connects it anew.
- "complete_bootstrap" ends the onboarding; "reset_bootstrap" lets it run again in the next session.`,
    input: z.object({
      action: z.enum([
        'status',
        'rename',
        'add_channel',
        'update_channel',
        'remove_channel',
        'reconnect_channel',
        'complete_bootstrap',
        'reset_bootstrap',
      ]),
      name: z.string().default('').describe('For "rename" and channels'),
      channel_id: z.string().default(''),
      type: z.string().default('').describe('For "add_channel"'),
      enabled: z.boolean().optional(),
      config: z.record(z.string(), z.unknown()).default({}),
    }),
    async call({ action, ...input }) {
      const { name } = input
      const agent = agentService.getAgent(agentId)
      if (!agent) throw new Error(`Agent not found: ${agentId}`)
      switch (action) {
        case 'status': {
          const { model, configuration } = agent
          const heartbeat_enabled = configuration?.heartbeat_enabled ?? false
          const status = {
            agentId,
            name: agent.name,
            model,
            ...describeChannels(agentId),
            heartbeat_enabled,
          }
          return JSON.stringify(status, null, 2)
        }
        case 'rename': {
          if (!name.trim()) throw new Error("'name' is required for rename")
          agentService.updateAgent(agentId, { name: name.trim() })
          return `Agent renamed to "${name.trim()}".`
        }
        case 'add_channel':
          return addChannel(agentId, input)
        case 'update_channel':
          return updateChannel(agentId, input)
        case 'remove_channel':
          return removeChannel(agentId, input)
        case 'reconnect_channel':
          return reconnectChannel(agentId, input)
        case 'complete_bootstrap':
          agentService.updateAgent(agentId, { configuration: { bootstrap_completed: true } })
          return 'Bootstrap completed. Future sessions will use your standard personality.'
        case 'reset_bootstrap':
          agentService.updateAgent(agentId, { configuration: { bootstrap_completed: false } })
          return 'Bootstrap has been reset. The next session will run the onboarding flow.'
      }
    },
  })
