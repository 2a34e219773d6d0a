import type { StreamStatus } from '@shared/data/cache'

/** What views want to know of a topic's turn: whether to show a stop button, a live sign, a question. */
interface TurnFlags {
  isStreamLive: boolean
  isTurnActive: boolean
  isAwaitingApproval: boolean
  isTerminal: boolean
}

const flags = (...[isStreamLive, isTurnActive, isAwaitingApproval, isTerminal]: boolean[]) =>
  Object.freeze({ isStreamLive, isTurnActive, isAwaitingApproval, isTerminal }) as TurnFlags

const live = flags(true, true, false, false)
const ended = flags(false, false, false, true)

const TURN_STATE: Readonly<Record<StreamStatus['status'], TurnFlags>> = {
  pending: live,
  streaming: live,
  done: ended,
  aborted: ended,
  error: ended,
  // No pieces come any more, and yet the user has to do with it.
  'awaiting-approval': flags(false, true, true, true),
}

const NO_STREAM = flags(false, false, false, false)

export const classifyTurn = (status: StreamStatus['status'] | undefined): TurnFlags =>
  status ? TURN_STATE[status] : NO_STREAM
