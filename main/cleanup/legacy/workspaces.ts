import { readdir } from 'node:fs/promises'
import path from 'node:path'

import { application } from '../../core/application'
import { isNodeError, isPathInside } from '../../core/fs'
import { agentWorkspaceTable } from '../../data/db/schema'
import type { CleanupTarget } from '../targets'

/** The former folders of agents bore the end of an id; today's are named by a whole one. */
const MAX_NAME = 9

/** Where agents once worked. One in which a session still works stays. */
export async function findLegacyWorkspaces(): Promise<CleanupTarget[]> {
  const root = application.getPath('feature.agents.data')
  const used = application.get('DbService').getDb().select().from(agentWorkspaceTable).all()
  const entries = await readdir(root, { withFileTypes: true }).catch((error: unknown) => {
    if (isNodeError(error, 'ENOENT')) return []
    throw error
  })
  return entries
    .filter((entry) => entry.isDirectory() && entry.name.length <= MAX_NAME)
    .map(({ name }) => ({
      item: `legacy_workspace:${name}`,
      path: path.join(root, name),
      kind: 'directory' as const,
    }))
    .filter((target) => !used.some((workspace) => isPathInside(workspace.path, target.path)))
}
