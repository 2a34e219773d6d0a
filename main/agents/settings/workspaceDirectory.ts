import type { AgentSession } from '@shared/data/agent'
import { mkdir } from 'node:fs/promises'

import { t } from '../../core/i18n'
import { getPathStatus } from '../../files/pathGuards'

/** Its message is for the person: the turn is refused with it. */
export class AgentSessionWorkspaceError extends Error {
  override readonly name = 'AgentSessionWorkspaceError'
}

/** A folder of the person's must be there; the one that belongs to a session alone is made. */
export async function prepareClaudeCodeWorkspaceDirectory({ workspace }: AgentSession): Promise<void> {
  const { path, type } = workspace
  if (type === 'system') await mkdir(path, { recursive: true })
  const status = await getPathStatus(path)
  if (status.ok && status.kind === 'directory') return
  const reason = status.ok ? 'not_directory' : status.reason
  throw new AgentSessionWorkspaceError(t(`agent.session.workspace_status.${reason}`, { path }))
}
