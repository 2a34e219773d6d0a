import { realpathSync } from 'node:fs'

import { application } from '../core/application'
import { isPathInside } from '../core/fs'
import type { PathKey } from '../core/paths'

/** Below the program's own folders only what people put there themselves. */
const PRIVATE: PathKey[] = ['app.userdata', 'zentri.home']
const SHOWN: PathKey[] = [
  'feature.agents.data',
  'feature.agents.skills',
  'feature.agents.system_workspaces',
  'feature.files.data',
  'feature.knowledgebase.data',
  'feature.mcp',
  'feature.notes.data',
]

/**
 * Whether pages may load a file by its address, and guests show what lies beside them. Never what the program keeps
 * to itself: its database, its keys, the browser's profile.
 */
export function mayPagesRead(file: string): boolean {
  let target: string
  try {
    target = realpathSync(file)
  } catch {
    return false // It isn't there, or isn't for us.
  }
  return !isBelowOneOf(target, PRIVATE) || isBelowOneOf(target, SHOWN)
}

const isBelowOneOf = (file: string, folders: PathKey[]) =>
  folders.some((key) => isPathInside(file, realOf(application.getPath(key))))

function realOf(folder: string): string {
  try {
    return realpathSync(folder)
  } catch {
    return folder
  }
}
