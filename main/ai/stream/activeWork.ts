import { topicNamingService } from './naming/TopicNamingService'
import type { NamedWork } from './PauseHolds'
import { storesAnswers } from './StreamListener'
import type { TopicStream } from './TopicStream'

/** What the stream manager is busy with, for whoever needs the database for himself. */
export interface ActiveWork {
  streams: readonly TopicStream[]
  /** Turns that are being prepared, and next turns that are being started, with their topic ids. */
  dispatches: readonly NamedWork[]
  continuations: readonly NamedWork[]
}

/** All that still writes to the database, or may. */
export function findWritingWork({ streams, dispatches, continuations }: ActiveWork): NamedWork[] {
  const writing = streams.filter((stream) => stream.getListeners().some(storesAnswers))
  return [
    ...writing.flatMap((stream) =>
      stream.getExecutions().map((execution): NamedWork => [execution.loopPromise, stream.topicId]),
    ),
    ...dispatches.map(([work, id]): NamedWork => [work, `dispatch:${id}`]),
    ...continuations.map(([work, id]): NamedWork => [work, `chat-continuation:${id}`]),
    ...[...topicNamingService.inFlightWrites()].map(([key, work]): NamedWork => [work, `naming:${key}`]),
  ]
}

export function describeWork({ streams, dispatches, continuations }: ActiveWork): WorkDescription[] {
  const live = streams.filter((stream) => stream.isLive)
  const admitting = new Set(dispatches.map(([, id]) => id))
  return [
    ...live.map((stream) => ({
      id: stream.topicId,
      summary: `stream:${stream.status} execs=${stream.getExecutions().length}`,
    })),
    ...[...admitting].map((id) => ({ id: `dispatch:${id}`, summary: 'stream dispatch admitting' })),
    ...continuations.map(([, id]) => ({
      id: `chat-continuation:${id}`,
      summary: 'steer continuation launching',
    })),
  ]
}

export interface WorkDescription {
  id: string
  summary: string
}
