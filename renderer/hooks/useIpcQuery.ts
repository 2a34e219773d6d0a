import type { IpcEvent, IpcEvents, IpcInput, IpcOutput, IpcRoute } from '@shared/ipc'
import { useCallback, useEffect, useEffectEvent } from 'react'
import useSWR, { type KeyedMutator, SWRConfig, type SWRConfiguration, unstable_serialize } from 'swr'

import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

import { useKeptEntry } from './dataApi/queryCache'
import { type QueryState, withStateOf } from './dataApi/useQuery'

const logger = loggerService.withContext('useIpcQuery')

interface IpcQueryOptions<Answer, Event extends IpcEvent> {
  /** false sends no request; the input may be incomplete then. */
  enabled?: boolean
  /** Milliseconds during which all components reuse a response; `Infinity` for one that never changes. */
  freshFor?: number
  /** Event of the main process after which the request is sent again. */
  follow?: Event
  /** Updates the data with the payload of that event, which saves the new request. */
  take?: (answer: Answer, news: IpcEvents[Event]) => Answer
  /** Keeps the last data after the input has changed, until the new response is there. */
  keepsLast?: boolean
  /** Polling interval in milliseconds, for data without an event. */
  every?: number
}

type Arguments<Route extends IpcRoute, Event extends IpcEvent> =
  undefined extends IpcInput<Route>
    ? [input?: IpcInput<Route>, options?: IpcQueryOptions<IpcOutput<Route>, Event>]
    : [input: IpcInput<Route>, options?: IpcQueryOptions<IpcOutput<Route>, Event>]

interface IpcQueryResult<Answer> extends QueryState {
  readonly data: Answer | undefined
  refetch: () => Promise<Answer | undefined>
  /** Writes the data into the cache and, by default, requests it again. */
  mutate: KeyedMutator<Answer>
}

const settings = {
  // The main process is always connected, and reports changes by events.
  revalidateOnFocus: false,
  revalidateOnReconnect: false,
} satisfies SWRConfiguration

/**
 * Response of the main process to a request, which is sent whenever the component appears:
 *
 *     const { data: entries, error, refetch } = useIpcQuery('channel.get_logs', id, { follow: 'channel.log' })
 *
 * Errors are logged here. The page has to show them, lest it look as if there were no data.
 */
export function useIpcQuery<Route extends IpcRoute, Event extends IpcEvent = never>(
  route: Route,
  ...[input, options = {}]: Arguments<Route, Event>
): IpcQueryResult<IpcOutput<Route>> {
  type Answer = IpcOutput<Route>
  const { enabled = true, freshFor = 0, follow, take, keepsLast, every } = options
  const key = enabled ? { route, input } : null
  const entryId = unstable_serialize(key)
  const ask = async (): Promise<Answer> => {
    try {
      return (await ipcApi.request<IpcRoute>(route, input as IpcInput<IpcRoute>)) as Answer
    } catch (error) {
      logger.error(`${route} failed`, error)
      throw error
    }
  }
  const entry = useSWR<Answer, Error>(key, ask, {
    ...settings,
    revalidateIfStale: freshFor !== Infinity,
    dedupingInterval: freshFor === Infinity ? 0 : freshFor,
    keepPreviousData: keepsLast,
    refreshInterval: every,
    // Polling goes on after a failure.
    shouldRetryOnError: every !== undefined,
    onErrorRetry: (_error, _key, _settings, again, attempt) => void setTimeout(() => again(attempt), every),
  })
  useKeptEntry(entryId)

  const { mutate } = entry
  const refetch = useCallback(() => mutate(), [mutate])
  const hear = useEffectEvent((news: IpcEvents[Event]) => {
    const { data: known, isValidating } = SWRConfig.defaultValue.cache.get(entryId) ?? {}
    if (!take || known === undefined) return void refetch()
    // A response that is still on its way may be older than the event, but newer than the cached data.
    void mutate(take(known as Answer, news), { revalidate: isValidating === true })
  })
  useEffect(
    () => (follow && enabled ? ipcApi.on(follow, (news) => hear(news)) : undefined),
    [follow, enabled],
  )
  return withStateOf(entry, { refetch, mutate }, { data: () => entry.data })
}
