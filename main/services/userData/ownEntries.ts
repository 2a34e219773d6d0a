import { existsSync, lstatSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import path from 'node:path'

import { atomicWriteFileSync } from '../../core/atomicFiles/atomicWrite'
import { isNodeError } from '../../core/fs'

/**
 * What the application makes below the user data, by folder. A reset removes this and nothing else: the folder may
 * be one that its owner uses for other things as well.
 */
export const OWN_ENTRIES: Readonly<Record<string, readonly string[]>> = {
  Data: [
    'zentri-studio.sqlite-answers',
    'zentri-studio.sqlite',
    'secret-keys.json',
    'cache.json',
    'restore-journal.json',
    'Agents',
    'Claude',
    'Files',
    'KnowledgeBase',
    'Mcp',
    'Notes',
    'Skills',
    'Workspaces',
    'agents.db',
  ],
  Models: ['embedding', 'ocr', 'onnxruntime'],
  '': [
    'Browser',
    'Channels',
    'Crashpad',
    'Traces',
    'Unsaved',
    'restore-outcome.json',
    'restore-staging',
    'version.log',
  ],
}

/** The previous generation, whose browser kept its profile right in the user data. */
const FORMER_ENTRIES = [
  '.claude',
  'agents.db',
  'config.json',
  'memories.db',
  'migration_temp',
  'miniWindow-state.json',
  'quickAssistant-state.json',
  'window-state.json',
  'Cache',
  'Code Cache',
  'Cookies',
  'GPUCache',
  'IndexedDB',
  'Local State',
  'Network',
  'Partitions',
  'Preferences',
  'Service Worker',
  'Session Storage',
  'WebStorage',
  'blob_storage',
]
/** Only with it do those names mean anything, so it goes last: a wipe that was interrupted still knows them. */
export const FORMER_MARK = 'Local Storage'

/** What databases keep beside them, damaged files put aside, and a database that is being made. */
const ENDING = /^(\.(damaged|corrupt)-\d+|\.migrating)?(-wal|-shm|-journal|\.tmp)?$/
const UNMISTAKABLE = /^\.zs-[\w.-]+$|^work-failed-[\w-]+\.sqlite$/
/** Files, agents, knowledge bases and the like are named by their ids. */
const NAMED_BY_ID = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}(\.\w+)?$/

export function isOwnEntry(folder: string, name: string): boolean {
  return UNMISTAKABLE.test(name) || isNamed(OWN_ENTRIES[folder] ?? [], name)
}

export const isFormerEntry = (name: string): boolean => isNamed(FORMER_ENTRIES, name) || name === FORMER_MARK

const isNamed = (known: readonly string[], name: string): boolean =>
  known.some((own) => name.startsWith(own) && ENDING.test(name.slice(own.length)))

/**
 * What is ours in a folder that others use too. The browser's names are too many to list: there, what came after us
 * is taken for its own.
 */
export function isOwnContent(folder: string, name: string): boolean {
  return folder === 'Browser' || UNMISTAKABLE.test(name) || NAMED_BY_ID.test(name)
}

/** People put files of their own where the application keeps those that they gave it. */
export const isAlwaysShared = (entry: string): boolean => entry === 'Data/Files'

// ---- folders that had another use before -----------------------------------------------------------------

const EARLIER_FILES = 'earlier-files.json'
/** Either of them stands in every folder that has been user data before. */
const PROFILE_MARKS = ['Data/zentri-studio.sqlite', 'version.log']
export const holdsProfile = (folder: string): boolean =>
  PROFILE_MARKS.some((entry) => existsSync(path.join(folder, entry)))

/**
 * Before anything of ours comes into a folder: notes those of its files that only happen to be called like ours, so
 * that no reset takes them for ours. Gives back what undoes it.
 */
export function noteEarlierFiles(userData: string): () => void {
  if (holdsProfile(userData) || existsSync(path.join(userData, EARLIER_FILES))) return () => {}
  const earlier: string[] = []
  for (const folder of Object.keys(OWN_ENTRIES)) {
    for (const name of namesIn(path.join(userData, folder))) {
      if (!isOwnEntry(folder, name) && !(folder === '' && isFormerEntry(name))) continue
      const entry = path.posix.join(folder, name)
      const contents = isRealFolder(path.join(userData, entry))
        ? namesIn(path.join(userData, entry))
        : undefined
      if (contents?.length === 0) continue
      earlier.push(entry)
      for (const inner of contents ?? []) {
        if (isOwnContent(entry, inner)) earlier.push(path.posix.join(entry, inner))
      }
    }
  }
  // Also when there are none: a first start may end before it leaves another mark, and the next would find our files.
  return writeNote(userData, earlier)
}

/** As "folder/name"; fails when the note is there and can't be read, for nobody knows then what it held. */
export function readEarlierFiles(userData: string): Set<string> {
  try {
    return new Set(JSON.parse(readFileSync(path.join(userData, EARLIER_FILES), 'utf8')) as string[])
  } catch (error) {
    if (!isNodeError(error, 'ENOENT')) throw error
    // A folder from before there were notes. The wipe takes its marks, and what resists it must not pass for others'.
    writeNote(userData, [])
    return new Set()
  }
}

function writeNote(userData: string, entries: string[]): () => void {
  const file = path.join(userData, EARLIER_FILES)
  atomicWriteFileSync(file, JSON.stringify(entries, null, 2))
  return () => rmSync(file, { force: true })
}

const namesIn = (folder: string): string[] => (existsSync(folder) ? readdirSync(folder) : [])

/** Not a link to one: what lies behind a link is never touched. */
export const isRealFolder = (folder: string): boolean =>
  lstatSync(folder, { throwIfNoEntry: false })?.isDirectory() ?? false
