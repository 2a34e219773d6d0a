import { agentChannelApi } from '@shared/data/api/agentChannels'
import { DataApiErrorFactory } from '@shared/data/api/errors'

import { implementApi } from '../api/implementApi'
import { agentChannelService, maskChannelSecrets } from './AgentChannelService'

export const agentChannelHandlers = implementApi(agentChannelApi, {
  '/agent-channels': {
    GET: ({ query }) => agentChannelService.listChannels(query).map(maskChannelSecrets),
    POST: ({ body }) => maskChannelSecrets(agentChannelService.createChannel(body)),
  },
  '/agent-channels/:channelId': {
    GET: ({ params: { channelId } }) => {
      const channel = agentChannelService.getChannel(channelId)
      if (!channel) throw DataApiErrorFactory.notFound('Channel', channelId)
      return channel
    },
    PATCH: ({ params, body }) =>
      maskChannelSecrets(agentChannelService.updateChannel(params.channelId, body)),
    DELETE: ({ params }) => agentChannelService.deleteChannel(params.channelId),
  },
})
