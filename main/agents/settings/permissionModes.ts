import { agentService } from '../../data/agent/AgentService'

/** From the one in which an agent may change nothing to the one in which it asks about nothing. */
const MODES = ['plan', 'default', 'acceptEdits', 'bypassPermissions']

/** What is stored may come from elsewhere. A mode that nobody knows is none. */
export const toPermissionMode = (stored: string | undefined): string =>
  stored !== undefined && MODES.includes(stored) ? stored : 'default'

export const hasFewerRights = (mode: string, other: string): boolean =>
  MODES.indexOf(mode) < MODES.indexOf(other)

export const stricterMode = (mode: string, other: string): string =>
  hasFewerRights(mode, other) ? mode : other

/** What an agent may do to carry out its plan: as much as the person has set for it, and at least ask. */
export function getModeAfterPlan(agentId: string): string {
  const mode = toPermissionMode(agentService.getAgent(agentId)?.configuration?.permission_mode)
  return mode === 'plan' ? 'default' : mode
}
