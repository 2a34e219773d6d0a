import type { AgentSession } from '@shared/data/agent'
import path from 'node:path'

import { application } from '../../core/application'
import { isPathInside } from '../../core/fs'
import { t } from '../../core/i18n'
import { loggerService } from '../../core/logger'
import { getPathStatus } from '../../files/pathGuards'
import { ensureAgentStorageDirectory } from '../dataDirectory'

const logger = loggerService.withContext('ClaudeCodeSettingsBuilder')

/** Its message is for the person: the turn is refused with it. */
class AgentSessionWorkspaceError extends Error {
  override readonly name = 'AgentSessionWorkspaceError'
}

/** A folder of the person's must be there; the one that belongs to a session alone is made. */
export async function prepareClaudeCodeWorkspaceDirectory({
  workspace: { path: folder, type },
}: Pick<AgentSession, 'workspace'>): Promise<void> {
  if (type === 'system') await ensureSystemWorkspaceDirectory(folder)
  const status = await getPathStatus(folder)
  if (status.ok && status.kind === 'directory') return
  throw refuse(status.ok ? 'not_directory' : status.reason, folder)
}

async function ensureSystemWorkspaceDirectory(folder: string): Promise<void> {
  const root = path.resolve(application.getPath('feature.agents.system_workspaces'))
  const target = path.resolve(folder)
  if (target === root || !isPathInside(target, root)) {
    throw new AgentSessionWorkspaceError(
      `System workspace path is outside the managed workspace root: ${folder}`,
    )
  }
  try {
    await ensureAgentStorageDirectory(root, target)
  } catch (error) {
    logger.warn(`Failed to validate or create system workspace directory: ${folder}`, error)
    throw refuse('inaccessible', folder)
  }
}

const refuse = (reason: 'not_directory' | 'missing' | 'inaccessible', folder: string) =>
  new AgentSessionWorkspaceError(t(`agent.session.workspace_status.${reason}`, { path: folder }))
