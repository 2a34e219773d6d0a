import { z } from 'zod'

import {
  type AgentChannel,
  ChannelTypeSchema,
  CreateAgentChannelSchema,
  UpdateAgentChannelSchema,
} from '../channel'
import { answer, type ApiTable, nothing } from './define'

/** Lists and writes answer with the secrets of the configuration masked; what comes back masked stays stored. */
export const agentChannelApi = {
  '/agent-channels': {
    GET: { query: z.object({ type: ChannelTypeSchema.optional() }), response: answer<AgentChannel[]>() },
    POST: { body: CreateAgentChannelSchema, response: answer<AgentChannel>() },
  },
  '/agent-channels/:channelId': {
    /** Whole, for the page that edits the channel. */
    GET: { response: answer<AgentChannel>() },
    PATCH: { body: UpdateAgentChannelSchema, response: answer<AgentChannel>() },
    DELETE: { response: nothing },
  },
} satisfies ApiTable
