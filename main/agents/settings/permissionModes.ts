/** From the one in which an agent may change nothing to the one in which it asks about nothing. */
const MODES = ['plan', 'default', 'acceptEdits', 'bypassPermissions']

/** For whom an agent works. */
export interface Sender {
  /** A channel or a task has begun the turn: nobody sits before it. */
  isForOthers: boolean
  /** What the person has set for the chat channel that it came from. */
  channel?: string
}

/** All that what an agent may do depends on. Modes stand here as they were stored. */
export interface ModeFacts extends Sender {
  /** What the person has set for the agent everywhere. */
  setting: string | undefined
  /** What it came to in this session: the agent plans, or the person has accepted its plan. */
  own?: string
  /** For whom something works on in the background, and who has come since. */
  background?: readonly Sender[]
  /** That of the turn which is running. */
  running?: string
}

/**
 * What an agent may do in a turn. Everybody keeps facts alone and asks here; a new rule is a line here and a row in the
 * table of the test.
 */
export function modeOf({ setting, own, background = [], running, ...sender }: ModeFacts): string {
  const modeFor = ({ isForOthers, channel }: Sender): string => {
    if (isForOthers && channel !== undefined) return toPermissionMode(channel)
    // A plan that the person has accepted allows nothing to a channel or a task.
    if (own === undefined || (isForOthers && own !== 'plan')) return toPermissionMode(setting)
    return strictest([toPermissionMode(own), modeAfterPlan(setting)])
  }
  return strictest([
    modeFor(sender),
    // Whoever works in the background was sent by somebody else, and gets no more rights from this turn.
    ...background.map(modeFor),
    // It may lose rights, and gets none.
    ...(running === undefined ? [] : [running]),
  ])
}

/** What an agent may do to carry out its plan: as much as the person has set for it, and at least ask. */
export function modeAfterPlan(setting: string | undefined): string {
  const mode = toPermissionMode(setting)
  return mode === 'plan' ? 'default' : mode
}

export const hasFewerRights = (mode: string, other: string): boolean =>
  MODES.indexOf(mode) < MODES.indexOf(other)

const strictest = (modes: readonly string[]): string =>
  modes.reduce((mode, other) => (hasFewerRights(other, mode) ? other : mode))

/** What is stored may come from elsewhere. A mode that nobody knows is none. */
const toPermissionMode = (stored: string | undefined): string =>
  stored !== undefined && MODES.includes(stored) ? stored : 'default'
