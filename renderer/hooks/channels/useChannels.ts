import type { AgentChannel, ChannelType, CreateAgentChannel, UpdateAgentChannel } from '@shared/data/channel'
import { useMemo } from 'react'

import i18n from '@renderer/i18n'
import { formatErrorMessageWithPrefix } from '@renderer/services/errors'
import { loggerService } from '@renderer/services/LoggerService'
import { showNotice } from '@renderer/services/notices'

import { useMutation, useQuery } from '../dataApi'

const logger = loggerService.withContext('useChannels')

const NO_CHANNELS: readonly AgentChannel[] = Object.freeze([])
const refreshList = { refresh: ['/agent-channels'] }
const refreshOne = {
  refresh: ({ args }: { args: { params: { channelId: string } } }) => [
    '/agent-channels',
    `/agent-channels/${args.params.channelId}`,
  ],
}

/**
 * The channels (bots) through which agents answer on chat platforms. An error message tells the user of a failed
 * change.
 */
export function useChannels(type?: ChannelType) {
  const { data, error, isLoading, refetch, mutate } = useQuery('/agent-channels', {
    query: { type },
    fetchOptions: { keepPreviousData: false },
  })
  const { trigger: create } = useMutation('POST', '/agent-channels', refreshList)
  const { trigger: update } = useMutation('PATCH', '/agent-channels/:channelId', refreshOne)
  const { trigger: remove } = useMutation('DELETE', '/agent-channels/:channelId', refreshList)

  const actions = useMemo(
    () => ({
      createChannel: (channel: CreateAgentChannel): Promise<AgentChannel | null> =>
        orTell('create', create({ body: channel })),
      updateChannel: (channelId: string, changes: UpdateAgentChannel): Promise<AgentChannel | null> =>
        orTell('update', update({ params: { channelId }, body: changes })),
      deleteChannel: async (channelId: string): Promise<void> => {
        await orTell('delete', remove({ params: { channelId } }))
      },
    }),
    [create, update, remove],
  )
  return { channels: data ?? NO_CHANNELS, error, isLoading, refetch, mutate, ...actions }
}

async function orTell<Result>(
  action: 'create' | 'update' | 'delete',
  write: Promise<Result>,
): Promise<Result | null> {
  try {
    return await write
  } catch (error) {
    logger.error(`Failed to ${action} channel`, error)
    showNotice('error', formatErrorMessageWithPrefix(error, i18n.t(`agent.channels.${action}Error`)))
    return null
  }
}
