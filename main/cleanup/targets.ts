import { type Stats } from 'node:fs'
import { lstat, readdir, rm } from 'node:fs/promises'
import path from 'node:path'

import type { CleanupGroup, CleanupGroupResult, SizeSnapshot } from '@shared/ipc/cleanup'

import { isNodeError } from '../core/fs'
import { loggerService } from '../core/logger'
import { pathContainsActiveUserData, pathHasSymlinkedOwnedSegment } from '../core/userDataLocation'

const logger = loggerService.withContext('CacheCleanup')

/**
 * What every clean-up stands on: it measures, and deletes only below the folders of the application, follows no link
 * and looks once more right before.
 */

export interface CleanupTarget {
  item: string
  path: string
  kind: 'file' | 'directory'
}

export interface CleanupIssue {
  item: string
  reason: 'inspection_failed' | 'unsafe_target' | 'invalid_data'
}

export interface CleanupMeasurement {
  bytes: number
  issues: CleanupIssue[]
}

export type CleanupStep = 'cleared' | 'not_found' | 'failed' | 'skipped'

/** A group, or what is looked for in one place. Both look afresh each time. */
export interface CleanupWork {
  inspect(): Promise<CleanupMeasurement>
  run(): Promise<CleanupStep[]>
}

// ---- measuring ------------------------------------------------------------------------------------------------

export async function measurePath(
  place: string,
  item: string,
  excluded: ReadonlySet<string> = new Set(),
  nested = false,
): Promise<CleanupMeasurement> {
  if (excluded.has(path.resolve(place))) return { bytes: 0, issues: [] }
  const failed = (error: unknown): CleanupMeasurement => {
    if (isNodeError(error, 'ENOENT')) return { bytes: 0, issues: [] }
    logger.warn('Failed to inspect cleanup target size', { item, path: place }, error)
    return { bytes: 0, issues: [{ item, reason: 'inspection_failed' }] }
  }
  let stats: Stats
  let names: string[] = []
  try {
    stats = await lstat(place)
    if (stats.isSymbolicLink() && !nested) {
      logger.warn('Skipped symbolic-link cleanup target', { item, path: place })
      return { bytes: 0, issues: [{ item, reason: 'unsafe_target' }] }
    }
    if (!stats.isDirectory()) return { bytes: stats.size, issues: [] }
    names = await readdir(place)
  } catch (error) {
    return failed(error)
  }
  const measurements: CleanupMeasurement[] = []
  for (const name of names) measurements.push(await measurePath(path.join(place, name), item, excluded, true))
  return mergeMeasurements(measurements)
}

export async function measurePaths(
  targets: readonly { item: string; path: string; excludedPaths?: ReadonlySet<string> }[],
): Promise<CleanupMeasurement> {
  const known = new Map(targets.toReversed().map((target) => [path.resolve(target.path), target]))
  const measuring = [...known.values()].map(async ({ path: place, item, excludedPaths }) =>
    measurePath(place, item, excludedPaths),
  )
  return mergeMeasurements(await Promise.all(measuring))
}

export const mergeMeasurements = (measurements: readonly CleanupMeasurement[]): CleanupMeasurement => ({
  bytes: measurements.reduce((sum, { bytes }) => sum + bytes, 0),
  issues: measurements.flatMap(({ issues }) => issues),
})

export function toSizeSnapshot(
  { bytes, issues }: CleanupMeasurement,
  accuracy: SizeSnapshot['accuracy'],
): SizeSnapshot {
  if (issues.length === 0) return { bytes, accuracy, completeness: 'complete' }
  return bytes === 0 ? UNMEASURED : { bytes, accuracy, completeness: 'partial' }
}

export const UNMEASURED: SizeSnapshot = { bytes: null, accuracy: 'unavailable', completeness: 'partial' }

// ---- what may go ------------------------------------------------------------------------------------------------

export async function inspectTarget({
  path: place,
  item,
  kind,
}: CleanupTarget): Promise<'valid' | 'invalid' | 'missing'> {
  const refuse = (message: string, error?: unknown) => {
    logger.warn(message, { item, path: place }, error)
    return 'invalid' as const
  }
  try {
    if (await pathHasSymlinkedOwnedSegment(place))
      return refuse('Cleanup target contains a symbolic-link path segment')
    const stats = await lstat(place)
    const fits = kind === 'file' ? stats.isFile() : stats.isDirectory()
    if (!fits) return refuse('Cleanup target has an unexpected type')
    if (await pathContainsActiveUserData(place))
      return refuse('Cleanup target contains the active userData directory')
    return 'valid'
  } catch (error) {
    if (isNodeError(error, 'ENOENT')) return 'missing'
    return refuse('Failed to inspect cleanup target', error)
  }
}

export async function collectOwnedTargets<Target extends CleanupTarget>(
  candidates: readonly Target[],
): Promise<{ targets: Target[]; issues: CleanupIssue[] }> {
  const verdicts = await Promise.all(candidates.map(inspectTarget))
  return {
    targets: candidates.filter((_, index) => verdicts[index] === 'valid'),
    issues: candidates.flatMap(({ item }, index) =>
      verdicts[index] === 'invalid' ? { item, reason: 'unsafe_target' as const } : [],
    ),
  }
}

export async function removeCleanupTarget(target: CleanupTarget): Promise<CleanupStep> {
  const verdict = await inspectTarget(target)
  if (verdict !== 'valid') return verdict === 'missing' ? 'not_found' : 'skipped'
  try {
    await rm(target.path, { recursive: target.kind === 'directory' })
    logger.info('Removed cleanup target', target)
    return 'cleared'
  } catch (error) {
    logger.error('Failed to remove cleanup target', target, error)
    return 'failed'
  }
}

// ---- outcomes -----------------------------------------------------------------------------------------------------

export async function captureStep(item: string, action: () => Promise<unknown>): Promise<CleanupStep> {
  try {
    await action()
    return 'cleared'
  } catch (error) {
    logger.error('Failed to clear', { item }, error)
    return 'failed'
  }
}

export function resultFromSteps(group: CleanupGroup, steps: readonly CleanupStep[]): CleanupGroupResult {
  const has = (step: CleanupStep) => steps.includes(step)
  const isSuccess = has('cleared') || has('not_found')
  if (has('failed')) return { group, status: isSuccess || has('skipped') ? 'partial' : 'failed' }
  if (has('skipped')) return { group, status: isSuccess ? 'partial' : 'skipped' }
  return { group, status: has('cleared') ? 'cleared' : 'not_found' }
}
