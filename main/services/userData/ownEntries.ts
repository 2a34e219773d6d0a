import { existsSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import path from 'node:path'

import { atomicWriteFileSync } from '../../core/atomicFiles/atomicWrite'
import { isNodeError } from '../../core/fs'

/**
 * What the application makes below the user data, by folder. A reset removes this and nothing else: the folder may
 * be one that its owner uses for other things as well. A star stands for any ending.
 */
export const OWN_ENTRIES: Readonly<Record<string, readonly string[]>> = {
  Data: [
    'zentri-studio.sqlite*',
    'secret-keys.json*',
    'cache.json*',
    'restore-journal.json*',
    'Agents',
    'Claude',
    'Files',
    'KnowledgeBase',
    'Mcp',
    'Notes',
    'Skills',
    'Workspaces',
    'agents.db*',
    '.zs-*',
  ],
  Models: ['embedding'],
  '': [
    'Browser',
    'Crashpad',
    'Traces',
    'restore-staging',
    'version.log',
    'work-failed-*',
    '.zs-*',
    // The previous generation, whose browser kept its profile right here.
    '.claude',
    'agents.db*',
    'config.json',
    'memories.db*',
    'migration_temp',
    'miniWindow-state.json',
    'quickAssistant-state.json',
    'window-state.json',
    'Cache',
    'Code Cache',
    'Cookies*',
    'GPUCache',
    'IndexedDB',
    'Local State',
    'Local Storage',
    'Network',
    'Partitions',
    'Preferences',
    'Service Worker',
    'Session Storage',
    'WebStorage',
    'blob_storage',
  ],
}

export function isOwnEntry(folder: string, name: string): boolean {
  return (OWN_ENTRIES[folder] ?? []).some((own) =>
    own.endsWith('*') ? name.startsWith(own.slice(0, -1)) : name === own,
  )
}

// ---- folders that had another use before -----------------------------------------------------------------

const EARLIER_FILES = 'earlier-files.json'
/** Either of them stands in every folder that has been user data before. */
const PROFILE_MARKS = ['Data/zentri-studio.sqlite', 'version.log']

/**
 * Before a folder with files becomes the user data: notes those that only happen to be called like ours, so that
 * no reset takes them for ours. Gives back what undoes it.
 */
export function noteEarlierFiles(userData: string): () => void {
  const file = path.join(userData, EARLIER_FILES)
  const isKnown = [...PROFILE_MARKS, EARLIER_FILES].some((entry) => existsSync(path.join(userData, entry)))
  if (isKnown) return () => {}
  const earlier = Object.keys(OWN_ENTRIES).flatMap((folder) =>
    listFolder(path.join(userData, folder))
      .filter((name) => isOwnEntry(folder, name))
      .map((name) => path.posix.join(folder, name)),
  )
  if (earlier.length === 0) return () => {}
  atomicWriteFileSync(file, JSON.stringify(earlier, null, 2))
  return () => rmSync(file, { force: true })
}

/** As "folder/name"; fails when the note is there and can't be read, for nobody knows then what it held. */
export function readEarlierFiles(userData: string): Set<string> {
  try {
    return new Set(JSON.parse(readFileSync(path.join(userData, EARLIER_FILES), 'utf8')) as string[])
  } catch (error) {
    if (isNodeError(error, 'ENOENT')) return new Set()
    throw error
  }
}

function listFolder(folder: string): string[] {
  return existsSync(folder) ? readdirSync(folder) : []
}
