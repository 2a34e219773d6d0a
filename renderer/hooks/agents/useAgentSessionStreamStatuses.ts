import { buildAgentSessionTopicId } from '@shared/data/agent/topicId'
import type { StreamStatus } from '@shared/data/cache'
import { useCallback, useMemo } from 'react'

import { classifyTurn } from '@renderer/services/turnState'

import { useSharedCacheSelector } from '../useCache'

interface AgentSessionStreamState {
  status: StreamStatus['status']
  isPending: boolean
}
type StreamStates = ReadonlyMap<string, AgentSessionStreamState>

const NO_STATES: StreamStates = new Map()

/** Stream status of many agent sessions, keyed by session id, with one subscription for the whole list. */
export function useAgentSessionStreamStatuses(sessionIds: readonly string[]): StreamStates {
  // Sorted, so that the same sessions in another order change nothing.
  const key = [...new Set(sessionIds)].toSorted().join('\0')
  const ids = useMemo(() => (key ? key.split('\0') : []), [key])
  const cacheKeys = useMemo(
    () => ids.map((id) => `topic.stream.statuses.${buildAgentSessionTopicId(id)}` as const),
    [ids],
  )
  const toStates = useCallback(
    (records: (StreamStatus | undefined)[]): StreamStates => {
      const states = records.flatMap((record, index): [string, AgentSessionStreamState][] =>
        record
          ? [[ids[index]!, { status: record.status, isPending: classifyTurn(record.status).isStreamLive }]]
          : [],
      )
      return states.length ? new Map(states) : NO_STATES
    },
    [ids],
  )
  return useSharedCacheSelector(cacheKeys, toStates, areAgentSessionStreamStatusesEqual)
}

function areAgentSessionStreamStatusesEqual(a: StreamStates, b: StreamStates): boolean {
  if (a === b) return true
  return (
    a.size === b.size &&
    [...a].every(([id, { status, isPending }]) => {
      const other = b.get(id)
      return other?.status === status && other.isPending === isPending
    })
  )
}
