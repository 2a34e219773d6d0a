import type { IpcEvent, IpcEvents, IpcInput, IpcOutput, IpcRoute } from '@shared/ipc'
import { useCallback, useEffect, useEffectEvent } from 'react'
import useSWR, { type KeyedMutator, SWRConfig, type SWRConfiguration, unstable_serialize } from 'swr'

import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

import { useKeptEntry } from './dataApi/queryCache'
import { type QueryState, withStateOf } from './dataApi/useQuery'

const logger = loggerService.withContext('useIpcQuery')

interface IpcQueryOptions<Answer, Event extends IpcEvent> {
  /** False: nothing is asked, and the input may be unfinished. */
  enabled?: boolean
  /** So many milliseconds an answer is believed, by all who want it; `Infinity` for one that never changes. */
  freshFor?: number
  /** This event brings news: the question is asked again. */
  follow?: Event
  /** What the news make of the answer, so that nobody has to ask again. */
  take?: (answer: Answer, news: IpcEvents[Event]) => Answer
  /** What was answered last stays until another input has its own answer. */
  keepsLast?: boolean
  /** Where no event tells: so many milliseconds after each answer the question is asked again. */
  every?: number
}

type Arguments<Route extends IpcRoute, Event extends IpcEvent> =
  undefined extends IpcInput<Route>
    ? [input?: IpcInput<Route>, options?: IpcQueryOptions<IpcOutput<Route>, Event>]
    : [input: IpcInput<Route>, options?: IpcQueryOptions<IpcOutput<Route>, Event>]

interface IpcQueryResult<Answer> extends QueryState {
  readonly data: Answer | undefined
  refetch: () => Promise<Answer | undefined>
  /** Sets the data and, unless told otherwise, asks for it again. */
  mutate: KeyedMutator<Answer>
}

const settings = {
  // The main process is always there. What changes in it tells by an event.
  revalidateOnFocus: false,
  revalidateOnReconnect: false,
} satisfies SWRConfiguration

/**
 * What the main process answers to a question of this page, asked whenever the component appears:
 *
 *     const { data: entries, error, refetch } = useIpcQuery('channel.get_logs', id, { follow: 'channel.log' })
 *
 * A failure is logged here; the page shows it, lest it look as if there were nothing.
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
    // A failure must not end the asking.
    shouldRetryOnError: every !== undefined,
    onErrorRetry: (_error, _key, _settings, again, attempt) => void setTimeout(() => again(attempt), every),
  })
  useKeptEntry(entryId)

  const { mutate } = entry
  const refetch = useCallback(() => mutate(), [mutate])
  const hear = useEffectEvent((news: IpcEvents[Event]) => {
    const { data: known, isValidating } = SWRConfig.defaultValue.cache.get(entryId) ?? {}
    if (!take || known === undefined) return void refetch()
    // An answer that is on its way may be older than the news, and newer than what is known.
    void mutate(take(known as Answer, news), { revalidate: isValidating === true })
  })
  useEffect(
    () => (follow && enabled ? ipcApi.on(follow, (news) => hear(news)) : undefined),
    [follow, enabled],
  )
  return withStateOf(entry, { refetch, mutate }, { data: () => entry.data })
}
