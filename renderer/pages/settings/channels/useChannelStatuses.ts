import type { ChannelStatus } from '@shared/ipc/channels'
import { useMemo } from 'react'

import { useIpcQuery } from '@renderer/hooks/useIpcQuery'

/** How the connections are doing, by the ids of their channels. */
export function useChannelStatuses(): ReadonlyMap<string, ChannelStatus> {
  const { data: statuses } = useIpcQuery('channel.get_statuses', undefined, {
    follow: 'channel.status',
    take: (known, news) => [...known.filter(({ channelId }) => channelId !== news.channelId), news],
  })
  return useMemo(() => new Map(statuses?.map((status) => [status.channelId, status])), [statuses])
}
