import { z } from 'zod'

import {
  type AgentChannel,
  ChannelTypeSchema,
  CreateAgentChannelSchema,
  UpdateAgentChannelSchema,
} from '../channel'
import { answer, type ApiTable, nothing } from './define'

/**
 * Lists and writes return the secrets of the configuration masked. A masked value that is sent back keeps the stored
 * one.
 */
export const agentChannelApi = {
  '/agent-channels': {
    GET: { query: z.object({ type: ChannelTypeSchema.optional() }), response: answer<AgentChannel[]>() },
    POST: { body: CreateAgentChannelSchema, response: answer<AgentChannel>() },
  },
  '/agent-channels/:channelId': {
    /** With its secrets, for the page that edits the channel. */
    GET: { response: answer<AgentChannel>() },
    PATCH: { body: UpdateAgentChannelSchema, response: answer<AgentChannel>() },
    DELETE: { response: nothing },
  },
} satisfies ApiTable
