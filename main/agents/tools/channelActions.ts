import type { CallToolResult } from '@modelcontextprotocol/sdk/types.js'

import {
  type AgentChannel,
  CHANNEL_TYPES,
  ChannelTypeSchema,
  chatPlatforms,
  signsInByCode,
} from '@shared/data/channel'

import { application } from '../../core/application'
import { agentChannelService } from '../../data/channel/AgentChannelService'

/** What an agent may do with the chat channels through which it answers. */
interface ChannelInput {
  name: string
  channel_id: string
  type: string
  enabled?: boolean
  config: Record<string, unknown>
}

const QR_TIMEOUT_MS = 30_000

const channels = () => application.get('ChannelManager')

export function describeChannels(agentId: string) {
  return {
    supported_channel_types: CHANNEL_TYPES.map((type) => {
      const { fields } = chatPlatforms[type]
      const names = Object.keys(fields)
      const isOptional = (field: string) => fields[field]!.safeParse(undefined).success
      return {
        type,
        description: `A bot on ${type}. It answers the chats in its list of allowed ones alone.`,
        // What can be left out of Feishu is given by a code that the user scans.
        required_fields: names.filter((field) => !isOptional(field)),
        optional_fields: names.filter(isOptional),
      }
    }),
    channels: agentChannelService.listChannels({ agentId }).map(({ id, type, name, isActive }) => ({
      id,
      type,
      name,
      enabled: isActive,
      connected: channels().getAdapter(id)?.connected ?? false,
    })),
  }
}

export async function addChannel(agentId: string, { type, name, config }: ChannelInput) {
  const { data: supported } = ChannelTypeSchema.safeParse(type)
  if (!supported) throw new Error(`'type' must be one of ${CHANNEL_TYPES.join(', ')}`)
  const channel = agentChannelService.createChannel({ type: supported, name: name || type, agentId, config })
  try {
    return await connect(channel, `Channel "${channel.id}" added.`)
  } catch (error) {
    // The next attempt makes another one.
    agentChannelService.deleteChannel(channel.id)
    throw error
  }
}

export async function updateChannel(agentId: string, { channel_id, name, enabled, config }: ChannelInput) {
  const { id } = findOwn(agentId, channel_id, 'update_channel')
  agentChannelService.updateChannel(id, {
    ...(name && { name }),
    ...(enabled !== undefined && { isActive: enabled }),
    ...(Object.keys(config).length > 0 && { config }),
  })
  return `Channel "${id}" updated and reloaded.`
}

export function removeChannel(agentId: string, { channel_id }: ChannelInput): string {
  const { id, name } = findOwn(agentId, channel_id, 'remove_channel')
  agentChannelService.deleteChannel(id)
  return `Channel "${id}" (${name}) removed.`
}

export const reconnectChannel = async (agentId: string, { channel_id }: ChannelInput) => {
  const channel = findOwn(agentId, channel_id, 'reconnect_channel')
  return connect(channel, `Channel "${channel.id}" reconnected.`)
}

/** Another agent's channel is as good as none. */
function findOwn(agentId: string, channelId: string, action: string): AgentChannel {
  if (!channelId) throw new Error(`'channel_id' is required for ${action}`)
  const channel = agentChannelService.getChannel(channelId)
  if (channel?.agentId !== agentId) throw new Error(`Channel "${channelId}" not found`)
  return channel
}

async function connect({ id, type }: AgentChannel, done: string): Promise<CallToolResult | string> {
  const connected = channels()
    .syncChannel(id, { awaitConnect: true })
    .then(() => undefined)
  if (!signsInByCode(type)) {
    await connected
    return done
  }
  // Whoever isn't signed in there gets a code to scan instead of a connection.
  const code = channels().waitForQrImage(id, QR_TIMEOUT_MS)
  const data = await Promise.race([connected, code])
  if (data === undefined) return done
  const text = `${chatPlatforms[type].name} channel "${id}" needs re-authentication. Display this QR code for the user to scan.`
  return {
    content: [
      { type: 'text', text },
      { type: 'image', data, mimeType: 'image/png' },
    ],
  }
}
