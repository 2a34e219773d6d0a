import { lstat, readFile, rm, unlink, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'

import { isRecord } from '@shared/utils/isRecord'

import { atomicWriteFile } from '../../core/atomicFiles/atomicWrite'
import { bootConfigService } from '../../core/bootConfig'
import { isNodeError } from '../../core/fs'
import { loggerService } from '../../core/logger'
import { getNormalizedExecutablePath } from '../../core/userDataLocation'
import { type CleanupStep, type CleanupTarget, inspectTarget } from '../targets'
import { type LegacyCleanupPlan, type LegacyHomeConfigMutation, mayGo, refuse } from './plan'

const logger = loggerService.withContext('CacheCleanup')

/**
 * The previous generation noted in one file of the home folder where each of its installations kept its data. Ours
 * has a note of its own by now, so its entry there may go; those of others stay.
 */

const ITEM = 'legacy_home_config'

export async function collectLegacyHomeConfig(plan: LegacyCleanupPlan, file: string): Promise<void> {
  const target: CleanupTarget = { item: ITEM, path: file, kind: 'file' }
  if (!(await mayGo(plan, target))) return
  let text: string
  let value: unknown
  try {
    text = await readFile(file, 'utf8')
    value = JSON.parse(text)
  } catch (error) {
    logger.warn('Failed to parse legacy shared config', error)
    return refuse(plan, ITEM, 'invalid_data')
  }
  const executablePath = getNormalizedExecutablePath()
  const migratedPath = bootConfigService.get('app.user_data_path')[executablePath]
  const update = getLegacyHomeConfigUpdate(value, executablePath, migratedPath)
  if (update === 'invalid') return refuse(plan, ITEM, 'invalid_data')
  if (update === 'unsafe') return refuse(plan, ITEM, 'unsafe_target')
  if (update === 'not_applicable' || !migratedPath) return
  const rest = update.value ? Buffer.byteLength(toText(update.value)) : 0
  const estimatedBytes = Math.max(0, Buffer.byteLength(text) - rest)
  plan.mutations.push({ ...target, executablePath, migratedPath, estimatedBytes })
}

/** What is left of the file without this installation; null when that is nothing. */
export function getLegacyHomeConfigUpdate(
  value: unknown,
  executablePath: string,
  migratedPath: string | undefined,
): 'invalid' | 'unsafe' | 'not_applicable' | { value: Record<string, unknown> | null } {
  if (!isRecord(value)) return 'invalid'
  const entries = value.appDataPath
  // One folder for every installation: others may still need it.
  if (typeof entries === 'string') return 'unsafe'
  if (!Array.isArray(entries)) return 'invalid'
  const isOurs = (entry: unknown) => isRecord(entry) && entry.executablePath === executablePath
  const isMigrated = ({ dataPath }: { dataPath?: unknown }) =>
    typeof dataPath === 'string' && !!migratedPath && path.resolve(dataPath) === path.resolve(migratedPath)
  const ours = entries.filter(isOurs)
  if (ours.length === 0 || !ours.every(isMigrated)) return 'not_applicable'
  const others = entries.filter((entry) => !isOurs(entry))
  const isEmpty = others.length === 0 && Object.keys(value).length === 1
  return { value: isEmpty ? null : { ...value, appDataPath: others } }
}

const toText = (value: Record<string, unknown>): string => `${JSON.stringify(value, null, 2)}\n`

// ---- the edit -----------------------------------------------------------------------------------------------------

export async function applyJsonMutation(mutation: LegacyHomeConfigMutation): Promise<CleanupStep> {
  try {
    // Without the file there may be no folder for the lock either.
    const verdict = await inspectTarget(mutation)
    if (verdict !== 'valid') return verdict === 'missing' ? 'not_found' : 'skipped'
    return await withLegacyHomeConfigLock(mutation.path, () => edit(mutation))
  } catch (error) {
    logger.error('Failed to update legacy shared config', error)
    return 'failed'
  }
}

/** Others may have changed the file since it was looked at, so everything is asked again. */
async function edit(mutation: LegacyHomeConfigMutation): Promise<CleanupStep> {
  const { path: file, executablePath, migratedPath } = mutation
  const verdict = await inspectTarget(mutation)
  if (verdict !== 'valid') return verdict === 'missing' ? 'not_found' : 'skipped'
  let value: unknown
  try {
    value = JSON.parse(await readFile(file, 'utf8'))
  } catch (error) {
    logger.warn('Failed to parse legacy shared config while applying cleanup', error)
    return 'skipped'
  }
  const update = getLegacyHomeConfigUpdate(value, executablePath, migratedPath)
  if (typeof update === 'string') return update === 'not_applicable' ? 'not_found' : 'skipped'
  if (update.value) {
    await atomicWriteFile(file, toText(update.value), { mode: (await lstat(file)).mode & 0o777 })
    logger.info('Updated legacy shared config')
  } else {
    await unlink(file)
    logger.info('Removed empty legacy shared config')
  }
  return 'cleared'
}

// ---- the lock -----------------------------------------------------------------------------------------------------

const LEGACY_HOME_CONFIG_LOCK_RETRIES = 50
const LEGACY_HOME_CONFIG_LOCK_RETRY_DELAY_MS = 100
/** An edit takes milliseconds, so whoever made an older lock is dead. */
const LEGACY_HOME_CONFIG_LOCK_STALE_MS = 30_000

/** Other installations edit the file too. */
async function withLegacyHomeConfigLock<T>(file: string, callback: () => Promise<T>): Promise<T> {
  const lock = `${file}.cleanup.lock`
  for (let attempt = 0; ; attempt++) {
    const refusal = await takeLock(lock)
    if (!refusal) {
      try {
        return await callback()
      } finally {
        await release(lock)
      }
    }
    if (attempt >= LEGACY_HOME_CONFIG_LOCK_RETRIES)
      throw new Error(`Failed to acquire legacy home config lock: ${lock}`, { cause: refusal })
    await breakStaleLock(lock)
    if (await examineLock(lock)) await sleep(LEGACY_HOME_CONFIG_LOCK_RETRY_DELAY_MS)
  }
}

/** Answers why it wasn't to be had: somebody else has it. */
async function takeLock(lock: string): Promise<Error | undefined> {
  try {
    await writeFile(lock, '', { flag: 'wx', mode: 0o600 })
    return undefined
  } catch (error) {
    if (isNodeError(error, 'EEXIST')) return error
    throw error
  }
}

/** One at a time: a second one would take away the lock that the first has just made anew. */
async function breakStaleLock(lock: string): Promise<void> {
  const takeover = `${lock}.takeover`
  if (await takeLock(takeover)) return
  try {
    const found = await examineLock(lock)
    if (found?.isFile && found.age > LEGACY_HOME_CONFIG_LOCK_STALE_MS) await unlink(lock)
  } finally {
    await release(takeover)
  }
}

async function examineLock(lock: string): Promise<{ isFile: boolean; age: number } | undefined> {
  try {
    const stats = await lstat(lock)
    return { isFile: stats.isFile(), age: Date.now() - stats.mtimeMs }
  } catch (error) {
    if (isNodeError(error, 'ENOENT')) return undefined
    throw error
  }
}

/** What is left behind counts as stale soon; the work under it is done all the same. */
const release = (lock: string): Promise<void> =>
  rm(lock, { force: true }).catch((error: unknown) => logger.warn('Failed to remove a lock', { lock }, error))
