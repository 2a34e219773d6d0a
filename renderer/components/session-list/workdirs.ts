import type { AgentSession, AgentWorkspace } from '@shared/data/agent'

export const PINNED_GROUP_ID = 'session:pinned'
export const NO_WORKDIR_GROUP_ID = 'session:workdir:none'
/** Sessions whose folder was made for them alone. */
export const NO_PROJECT_GROUP_ID = 'session:workdir:system'
export const UNKNOWN_AGENT_GROUP_ID = 'session:agent:unknown'

const AGENT = 'session:agent:id:'
const WORKSPACE = 'session:workdir:workspace:'
const WORKDIR_PATH = 'session:workdir:path:'

export const toAgentGroupId = (agentId: string): string => AGENT + agentId
const toWorkspaceGroupId = (workspaceId: string): string => WORKSPACE + workspaceId
const toWorkdirPathGroupId = (path: string): string => WORKDIR_PATH + path

const rest = (id: string, prefix: string) => (id.startsWith(prefix) ? id.slice(prefix.length) : undefined)
export const getAgentIdFromGroupId = (groupId: string) => rest(groupId, AGENT)

export type GroupedSession = Pick<AgentSession, 'id' | 'agentId' | 'updatedAt' | 'orderKey'> &
  Partial<Pick<AgentSession, 'workspaceId' | 'workspace'>> & { pinned?: boolean }
export type ListedWorkspace = Pick<AgentWorkspace, 'id' | 'type' | 'path' | 'name'>

/** Without what makes no difference at its end. */
const normalizePath = (path = ''): string => path.trim().replace(/(?<=.)[\\/]+$/, '')

export const isSystemSession = ({ workspace }: GroupedSession): boolean => workspace?.type === 'system'

export const getPrimaryWorkdir = (session: GroupedSession): string | undefined =>
  isSystemSession(session) ? undefined : normalizePath(session.workspace?.path) || undefined

export interface SessionWorkdirDisplayMaps {
  groupIdByPath: ReadonlyMap<string, string>
  groupIdByWorkspaceId: ReadonlyMap<string, string>
  labelByGroupId: ReadonlyMap<string, string>
  pathByGroupId: ReadonlyMap<string, string>
  /** 0, 1, 2 … as the groups stand in the list. */
  rankByGroupId: ReadonlyMap<string, number>
  workspaceIdByGroupId: ReadonlyMap<string, string>
}

export function getSessionWorkdirGroupId(
  session: GroupedSession,
  display?: SessionWorkdirDisplayMaps,
): string {
  const path = getPrimaryWorkdir(session)
  const known =
    display?.groupIdByWorkspaceId.get(session.workspaceId ?? '') ?? display?.groupIdByPath.get(path ?? '')
  return known ?? (path ? toWorkdirPathGroupId(path) : NO_WORKDIR_GROUP_ID)
}

/** Each folder by its name, and by that of its parent too where two are called the same. */
export function createFallbackWorkdirLabelEntries(paths: readonly string[]): [path: string, label: string][] {
  const parted = paths.map((path) => ({ path, segments: path.split(/[\\/]+/).filter(Boolean) }))
  const counts = new Map<string | undefined, number>()
  for (const { segments } of parted) counts.set(segments.at(-1), (counts.get(segments.at(-1)) ?? 0) + 1)
  return parted.map(({ path, segments }) => {
    const [parent, name] = [segments.at(-2), segments.at(-1)]
    if (name && counts.get(name) === 1) return [path, name]
    return [path, parent && name ? `${parent}/${name}` : path]
  })
}

/** The groups of folders that sessions work in: the user's workspaces in their order, then other folders. */
export function createSessionWorkdirDisplayMaps(
  sessions: readonly GroupedSession[],
  workspaces: readonly ListedWorkspace[] = [],
): SessionWorkdirDisplayMaps {
  const usedIds = new Set(sessions.map(({ workspaceId }) => workspaceId).filter(Boolean))
  const usedPaths = new Set(sessions.map(getPrimaryWorkdir).filter((path) => path !== undefined))
  const groupIdByPath = new Map<string, string>()
  const groupIdByWorkspaceId = new Map<string, string>()
  const labelByGroupId = new Map<string, string>()
  const pathByGroupId = new Map<string, string>()
  const rankByGroupId = new Map<string, number>()
  const workspaceIdByGroupId = new Map<string, string>()
  const add = (groupId: string, path: string, label: string) => {
    if (!groupIdByPath.has(path)) groupIdByPath.set(path, groupId)
    labelByGroupId.set(groupId, label)
    pathByGroupId.set(groupId, path)
    rankByGroupId.set(groupId, rankByGroupId.size)
  }

  const shown = workspaces
    .map((workspace) => ({ ...workspace, path: normalizePath(workspace.path) }))
    .filter(({ id, type, path }) => type !== 'system' && path && (usedIds.has(id) || usedPaths.has(path)))
  const ownLabels = new Map(createFallbackWorkdirLabelEntries([...new Set(shown.map(({ path }) => path))]))
  const names = shown.map(({ name }) => name.trim())
  const isUnique = (name: string) => names.indexOf(name) === names.lastIndexOf(name)
  for (const { id, path, name: given } of shown) {
    if (groupIdByWorkspaceId.has(id)) continue
    const groupId = toWorkspaceGroupId(id)
    groupIdByWorkspaceId.set(id, groupId)
    workspaceIdByGroupId.set(groupId, id)
    const name = given.trim()
    add(groupId, path, name && isUnique(name) ? name : ownLabels.get(path)!)
  }

  const others = [...usedPaths].filter((path) => !groupIdByPath.has(path))
  for (const [path, label] of createFallbackWorkdirLabelEntries(others)) {
    add(toWorkdirPathGroupId(path), path, label)
  }
  return {
    groupIdByPath,
    groupIdByWorkspaceId,
    labelByGroupId,
    pathByGroupId,
    rankByGroupId,
    workspaceIdByGroupId,
  }
}
