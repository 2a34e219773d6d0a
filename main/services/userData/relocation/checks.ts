import { once } from 'node:events'
import { access, constants, mkdtemp, readdir, stat } from 'node:fs/promises'
import path from 'node:path'
import { Worker } from 'node:worker_threads'

import type { RelocationReason } from '@shared/ipc/userData'

import { isFolder, isPathInside, normalizeForComparison } from '../../../core/fs'
import { loggerService } from '../../../core/logger'
import { scriptFile } from '../../../core/scripts'

import { holdsProfile } from '../ownEntries'
import { removeTree } from '../stubbornFiles'
import { artifactsExist } from './artifacts'
import { canonicalPath, nearestExisting, relationOf } from './places'
import { assertTargetIsNotProtected } from './protectedPlaces'
import { RelocationValidationError as Refusal } from './RelocationValidationError'

const logger = loggerService.withContext('UserDataRelocation')

/** What a running profile keeps in its folder. */
const PROFILE_LOCKS = ['SingletonLock', 'SingletonSocket']

interface TargetFacts {
  exists: boolean
  isEmpty: boolean
}

interface CheckOptions {
  /** Refuses when this task already has folders beside the target. */
  newTaskId?: string
}

/** Whether the data in `source` may live in `target`; fails with a `RelocationValidationError` when not. */
export async function assertRelocationPaths(
  source: string,
  target: string,
  { newTaskId }: CheckOptions = {},
): Promise<TargetFacts> {
  assertPathsLookRight(source, target)
  await assertFolder(source, 'source', 'source_missing')
  await access(source, constants.R_OK)

  const existing = await nearestExisting(target)
  if (existing === undefined) {
    throw new Refusal('target_parent_unwritable', 'no existing ancestor for target:', target)
  }
  const exists = existing === target
  if (!exists && !(await isFolder(existing))) {
    throw new Refusal('target_parent_unwritable', 'target ancestor is not a directory:', existing)
  }
  const [realSource, realTarget] = await Promise.all([canonicalPath(source), canonicalPath(target)])
  const relation = await relationOf(realTarget, realSource)
  if (relation !== 'apart') {
    const [reason, text] = REAL_RELATIONS[relation]
    throw new Refusal(reason, text, target)
  }
  await assertTargetIsNotProtected(target, realTarget)
  if (!(await isWritable(existing))) {
    throw new Refusal('target_parent_unwritable', 'target is not writable:', target)
  }
  if (exists) await assertFolder(target, 'target', 'target_not_directory')

  const content = exists ? await readdir(target) : []
  if (content.some((name) => PROFILE_LOCKS.includes(name))) {
    throw new Refusal(
      'target_in_use',
      'target appears to be an active userData directory; close other Vorelith instances, or remove stale SingletonLock and SingletonSocket markers if none are running:',
      target,
    )
  }
  if (newTaskId && artifactsExist(target, newTaskId)) {
    throw new Refusal('target_work_conflict', 'relocation work paths already exist beside target:', target)
  }
  return { exists, isEmpty: content.length === 0 }
}

const REAL_RELATIONS = {
  same: ['same_path', 'source and target resolve to the same path:'],
  inside: ['target_inside_source', 'target real path is inside source:'],
  contains: ['target_contains_source', 'target real path contains source:'],
} satisfies Record<string, [RelocationReason, text: string]>

function assertPathsLookRight(source: string, target: string): void {
  if (!path.isAbsolute(source)) {
    throw new Refusal('source_missing', 'source must be an absolute path:', source)
  }
  if (!path.isAbsolute(target)) {
    throw new Refusal('target_not_absolute', 'target must be an absolute path:', target)
  }
  const [from, to] = [normalizeForComparison(source), normalizeForComparison(target)]
  if (from === to) throw new Refusal('same_path', 'source and target are the same path:', target)
  if (path.parse(to).root === to) {
    throw new Refusal('target_root', 'target must not be a filesystem root:', target)
  }
  if (isPathInside(to, from)) throw new Refusal('target_inside_source', 'target is inside source:', target)
  if (isPathInside(from, to)) throw new Refusal('target_contains_source', 'target contains source:', target)
}

const DATABASE_PROBE = scriptFile('services/userData/relocation/databaseProbe')

/**
 * Tries it out before the program restarts for it: Windows and macOS have rules that the permissions of a folder
 * don't show, and on some network and cloud disks no database opens, without which the program never starts again.
 */
export async function assertTargetTakesData(target: string): Promise<void> {
  const existing = (await nearestExisting(target)) ?? target
  try {
    const probe = await mkdtemp(path.join(existing, '.zs-'))
    try {
      await once(new Worker(DATABASE_PROBE, { workerData: path.join(probe, 'probe.sqlite') }), 'exit')
    } finally {
      await removeTree(probe)
    }
  } catch (error) {
    logger.warn('The folder cannot take the data', { target }, error)
    throw new Refusal('target_parent_unwritable', 'target is not writable:', target)
  }
}

/** Whether the wish fits what the target holds. */
export async function assertModeFits(copy: boolean, target: string, facts: TargetFacts): Promise<void> {
  if (!copy) {
    if (!facts.exists) throw new Refusal('target_missing', 'switch target does not exist:', target)
    // The program would start empty, and everything would seem lost.
    if (!holdsProfile(target)) throw new Refusal('target_not_empty', 'switch target holds no data:', target)
    return
  }
  if (!facts.isEmpty) throw new Refusal('target_not_empty', 'copy target must be empty:', target)
  // The copy grows beside the folder and takes its place by a rename, which the root of a disk can't take part in.
  if (facts.exists && !(await canBeReplaced(target))) {
    throw new Refusal('target_parent_unwritable', 'the folder around the target cannot be changed:', target)
  }
}

async function canBeReplaced(folder: string): Promise<boolean> {
  const parent = path.dirname(folder)
  const [own, around] = await Promise.all([stat(folder), stat(parent)])
  return own.dev === around.dev && (await isWritable(parent))
}

async function assertFolder(
  folder: string,
  label: 'source' | 'target',
  reason: RelocationReason,
): Promise<void> {
  let found: boolean
  try {
    found = (await stat(folder)).isDirectory()
  } catch {
    throw new Refusal(reason, `${label} directory does not exist or is inaccessible:`, folder)
  }
  if (!found) throw new Refusal(reason, `${label} is not a directory:`, folder)
}

const isWritable = (place: string): Promise<boolean> =>
  access(place, constants.W_OK).then(
    () => true,
    () => false,
  )
