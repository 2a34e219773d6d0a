import type { ChannelStatus } from '@shared/ipc/channels'
import { useEffect, useState } from 'react'

import { useIpcOn } from '@renderer/hooks/useIpcOn'
import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('ChannelsSettings')

/** How the connections are doing, by the ids of their channels. */
export function useChannelStatuses(): ReadonlyMap<string, ChannelStatus> {
  const [statuses, setStatuses] = useState<ReadonlyMap<string, ChannelStatus>>(new Map())
  useIpcOn('channel.status', (status) => setStatuses((old) => new Map(old).set(status.channelId, status)))
  useEffect(() => {
    ipcApi
      .request('channel.get_statuses')
      // What was told meanwhile is newer.
      .then((list) =>
        setStatuses((old) => new Map([...list.map((each) => [each.channelId, each] as const), ...old])),
      )
      .catch((error: unknown) => logger.warn('Failed to load channel statuses', error))
  }, [])
  return statuses
}
