import { existsSync, readdirSync, renameSync, rmdirSync } from 'node:fs'
import path from 'node:path'

import { application } from '../../core/application'
import { isNodeError } from '../../core/fs'
import { loggerService } from '../../core/logger'
import { buildPathMap } from '../../core/paths'
import { usesInstalledData } from './installation'
import {
  FORMER_MARK,
  isAlwaysShared,
  isFormerEntry,
  isOwnContent,
  isOwnEntry,
  isRealFolder,
  OWN_ENTRIES,
  readEarlierFiles,
} from './ownEntries'
import { removeTreeSync, renameStubbornSync } from './stubbornFiles'

const logger = loggerService.withContext('DataReset')

/** Ends the names of what is on its way out; a wipe that was interrupted finds it by this. */
const GOING = '.removing'

/** Removes all that the application has made below the user data. What stays is added to `failures`. */
export function wipeUserData(failures: string[]): void {
  const userData = application.getPath('app.userdata')
  const spared = readEarlierFiles(userData)
  const database = databaseFiles()
  if (!removeTogether(database, failures)) {
    for (const file of database) spared.add(path.posix.join('Data', path.basename(file)))
  }
  const isOurs = (folder: string, name: string) => !spared.has(path.posix.join(folder, name))
  for (const folder of Object.keys(OWN_ENTRIES)) {
    const location = path.join(userData, folder)
    const isShared = (name: string) => !isOurs(folder, name) || isAlwaysShared(path.posix.join(folder, name))
    for (const name of OWN_ENTRIES[folder]!.filter(isShared)) {
      const shared = path.posix.join(folder, name)
      if (!isRealFolder(path.join(userData, shared))) continue
      const accepts = (inner: string) => isOwnContent(shared, inner) && isOurs(shared, inner)
      wipeDirectoryEntries(path.join(userData, shared), accepts, failures)
      removeIfEmpty(path.join(userData, shared))
    }
    wipeDirectoryEntries(location, (name) => isOwnEntry(folder, name) && !isShared(name), failures)
    if (folder) removeIfEmpty(location)
  }
  if (isOurs('', FORMER_MARK)) wipeFormerProfile(userData, (name) => isOurs('', name), failures)
  // Sign-ins to servers, and what our OpenClaw knows, lie in the home folder, which all runs share.
  if (usesInstalledData()) {
    const { 'feature.mcp.oauth': signIns, 'zentri.home': home } = buildPathMap()
    wipeDirectoryEntries(signIns, (name) => name.endsWith('_oauth.json'), failures)
    wipeDirectoryEntries(home, (name) => name === 'openclaw', failures)
  }
}

/** The mark goes last: a wipe that was interrupted finds the rest by it. */
function wipeFormerProfile(userData: string, isOurs: (name: string) => boolean, failures: string[]): void {
  const mark = path.join(userData, FORMER_MARK)
  if (!existsSync(path.join(mark, 'leveldb')) && !existsSync(mark + GOING)) return
  const isMark = (name: string) => name === FORMER_MARK
  wipeDirectoryEntries(userData, (name) => isFormerEntry(name) && !isMark(name) && isOurs(name), failures)
  wipeDirectoryEntries(userData, isMark, failures)
}

/** Removes what the migration from the previous generation makes, so that it runs again. */
export function wipeV1RemigrationData(failures: string[]): void {
  // `getPath` would make the folder that an interrupted wipe has moved away.
  removeTogether([...databaseFiles(), buildPathMap()['feature.agents.claude.root']], failures)
}

/** Removes the entries whose name is accepted. One that resists stays, and the others go all the same. */
export function wipeDirectoryEntries(
  directory: string,
  accepts: (name: string) => boolean,
  failures: string[],
): void {
  let names: string[]
  try {
    names = readdirSync(directory)
  } catch (error) {
    if (isNodeError(error, 'ENOENT')) return
    logger.warn('Cannot list directory for data reset', { directory }, error)
    failures.push(directory)
    return
  }
  for (const name of names) {
    if (!accepts(name.endsWith(GOING) ? name.slice(0, -GOING.length) : name)) continue
    const entry = path.join(directory, name)
    try {
      removeTreeSync(name.endsWith(GOING) ? entry : moveAway(entry))
    } catch (error) {
      logger.warn('Failed to remove entry during data reset', { entry: name }, error)
      failures.push(entry)
    }
  }
}

/** The browser of the last run may still be writing: it loses sight of a profile that has another name. */
function moveAway(entry: string): string {
  try {
    renameSync(entry, entry + GOING)
    return entry + GOING
  } catch {
    return entry // Removing it where it is tells what is wrong.
  }
}

const databaseFiles = (): string[] =>
  ['', '-wal', '-shm'].map((ending) => application.getPath('app.database.file') + ending)

/**
 * All of them or none: a database without its log is a damaged one, and agents without their data are lost. So each
 * is renamed first, and all come back when one of them can't be.
 */
function removeTogether(targets: readonly string[], failures: string[]): boolean {
  for (const target of targets) {
    try {
      if (existsSync(target)) renameStubbornSync(target, target + GOING)
    } catch (error) {
      logger.warn('Failed to remove v2 data during v1 remigration cleanup', { target }, error)
      failures.push(target)
      putBack(targets)
      return false
    }
  }
  for (const target of targets) {
    try {
      removeTreeSync(target + GOING)
    } catch (error) {
      logger.warn('Failed to remove entry during data reset', { entry: target + GOING }, error)
      failures.push(target + GOING)
    }
  }
  return true
}

function putBack(targets: readonly string[]): void {
  for (const target of targets) {
    // An earlier start may have moved it, too.
    if (existsSync(target + GOING) && !existsSync(target)) renameStubbornSync(target + GOING, target)
  }
}

function removeIfEmpty(folder: string): void {
  try {
    rmdirSync(folder)
  } catch (error) {
    // Gone already, or somebody else's files are in it.
    logger.debug('The folder stays', { folder }, error)
  }
}
