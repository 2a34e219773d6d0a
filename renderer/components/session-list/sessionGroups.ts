import {
  compareResourceRecency,
  getResourceTimeBucket,
  type GroupResolver,
  sortRankedResourceItems,
  TIME_BUCKET_RANKS,
  type TimeBucket,
} from '../conversation-list'
import {
  createFallbackWorkdirLabelEntries,
  getPrimaryWorkdir,
  getSessionWorkdirGroupId,
  type GroupedSession,
  isSystemSession,
  NO_PROJECT_GROUP_ID,
  NO_WORKDIR_GROUP_ID,
  PINNED_GROUP_ID,
  type SessionWorkdirDisplayMaps,
  toAgentGroupId,
  UNKNOWN_AGENT_GROUP_ID,
} from './workdirs'

export type SessionDisplayMode = 'time' | 'agent' | 'workdir'

interface DisplayGroups {
  mode: SessionDisplayMode
  now?: number
  workdirDisplay: SessionWorkdirDisplayMaps
}

/** In which group a session stands; pinned ones have one of their own. */
export function createSessionDisplayGroupResolver({
  mode,
  now,
  agentById,
  labels,
  pinnedAsSection = false,
  workdirDisplay,
}: DisplayGroups & {
  agentById: ReadonlyMap<string, { name: string }>
  labels: {
    pinned: string
    time: Record<TimeBucket, string>
    agent: { unknown: string }
    workdir: { none: string }
  }
  /** The section's own header says that they are pinned. */
  pinnedAsSection?: boolean
}): GroupResolver<GroupedSession> {
  const pinnedLabel = mode === 'time' || !pinnedAsSection ? labels.pinned : ''
  return (session) => {
    if (session.pinned) return { id: PINNED_GROUP_ID, label: pinnedLabel }
    if (mode === 'time') {
      const bucket = getResourceTimeBucket(session.updatedAt, now)
      return { id: `session:${bucket}`, label: labels.time[bucket] }
    }
    if (mode === 'agent') {
      const agent = agentById.get(session.agentId ?? '')
      if (!agent) return { id: UNKNOWN_AGENT_GROUP_ID, label: labels.agent.unknown }
      return { id: toAgentGroupId(session.agentId!), label: agent.name }
    }
    if (isSystemSession(session)) return { id: NO_PROJECT_GROUP_ID, label: labels.workdir.none }
    const id = getSessionWorkdirGroupId(session, workdirDisplay)
    if (id === NO_WORKDIR_GROUP_ID) return { id, label: labels.workdir.none }
    return { id, label: workdirDisplay.labelByGroupId.get(id) ?? fallbackLabel(session) ?? id }
  }
}

function fallbackLabel(session: GroupedSession): string | undefined {
  const path = getPrimaryWorkdir(session)
  return path && createFallbackWorkdirLabelEntries([path])[0]?.[1]
}

// ---- order ------------------------------------------------------------------------------------------------------

/** After every real group. */
const UNKNOWN_RANK = Number.MAX_SAFE_INTEGER - 1
const NO_PROJECT_RANK = Number.MAX_SAFE_INTEGER

export function getWorkdirGroupRank(session: GroupedSession, display: SessionWorkdirDisplayMaps): number {
  if (isSystemSession(session)) return NO_PROJECT_RANK
  return display.rankByGroupId.get(getSessionWorkdirGroupId(session, display)) ?? UNKNOWN_RANK
}

export function sortSessionsForDisplayGroups<Session extends GroupedSession>(
  sessions: readonly Session[],
  {
    mode,
    now,
    agentRankById,
    workdirDisplay,
  }: DisplayGroups & { agentRankById: ReadonlyMap<string, number> },
): Session[] {
  const rankOf = (session: Session) => {
    if (session.pinned) return 0
    if (mode === 'time') return TIME_BUCKET_RANKS[getResourceTimeBucket(session.updatedAt, now)]
    const rank =
      mode === 'agent'
        ? (agentRankById.get(session.agentId ?? '') ?? UNKNOWN_RANK)
        : getWorkdirGroupRank(session, workdirDisplay)
    // The pinned ones hold rank 0.
    return rank < UNKNOWN_RANK ? rank + 1 : rank
  }
  return sortRankedResourceItems(sessions, {
    getRank: rankOf,
    isPinned: ({ pinned }) => pinned === true,
    compareWithinGroup: (a, b) =>
      mode === 'time'
        ? compareResourceRecency(a.updatedAt, b.updatedAt)
        : Number(a.orderKey > b.orderKey) - Number(a.orderKey < b.orderKey),
  })
}
