import { mkdir, rmdir } from 'node:fs/promises'
import path from 'node:path'

import { loggerService } from '../../../core/logger'
import { noteEarlierFiles } from '../ownEntries'
import { clearTraces, createWorkFolder, promote, recoverInterruptedCopy, undoCopy } from './artifacts'
import { letLastBrowserEnd } from './browserAside'
import { assertModeFits, assertRelocationPaths } from './checks'
import { assertEnoughFreeSpace } from '../freeSpace'
import { copyTree, measureTree } from './copyTree'
import { canonicalPath, relationOf } from './places'
import type { RelocationRequest } from './storedRequest'

const logger = loggerService.withContext('UserDataRelocation')

interface RelocationSteps {
  onCopied(bytes: number, total: number): void
  /** Makes the new folder the one in use. Before this, a failure leaves everything as it was. */
  commit(): Promise<void>
}

export async function executeRelocation(request: RelocationRequest, steps: RelocationSteps): Promise<void> {
  const { from, to, taskId, copy } = request
  if (copy) {
    await recoverInterruptedCopy(to, taskId)
    await copyAndCommit(request, steps)
    await clearTraces(to)
    return
  }
  await assertModeFits(copy, to, await assertRelocationPaths(from, to))
  const forgetEarlierFiles = noteEarlierFiles(to)
  try {
    await steps.commit()
  } catch (error) {
    forgetEarlierFiles()
    throw error
  }
}

async function copyAndCommit(
  { from, to, taskId }: RelocationRequest,
  { onCopied, commit }: RelocationSteps,
): Promise<void> {
  await assertModeFits(true, to, await assertRelocationPaths(from, to))
  await letLastBrowserEnd(from)
  const total = await measureTree(from)
  await assertEnoughFreeSpace(to, total)

  const firstMade = await mkdir(path.dirname(to), { recursive: true })
  try {
    const work = await createWorkFolder(to, taskId)
    const [source, finalPlace] = await Promise.all([from, to].map(canonicalPath))
    let copied = 0
    const onBytes = (count: number) => onCopied((copied += count), total)
    await copyTree({ source: source!, destination: work, finalPlace: finalPlace!, onBytes })
    await promote(to, taskId)
    await assertEffectiveSeparation(from, to)
    await commit()
  } catch (error) {
    await rollbackCopy(to, taskId, firstMade)
    throw error
  }
}

async function assertEffectiveSeparation(source: string, target: string): Promise<void> {
  const relation = await relationOf(await canonicalPath(target), await canonicalPath(source))
  if (relation === 'apart') return
  const found = relation === 'contains' ? 'contains' : 'is inside'
  throw new Error(`target real path ${found} source: ${target}`)
}

/** Its own failure is only noted: why the copy failed matters more. */
async function rollbackCopy(target: string, taskId: string, firstMade: string | undefined): Promise<void> {
  try {
    await undoCopy(target, taskId)
    if (firstMade !== undefined) await removeEmptyFolders(path.dirname(target), firstMade)
  } catch (error) {
    logger.error('Failed to roll back userData relocation copy', { target, taskId }, error)
  }
}

/** From the innermost up to the outermost. */
async function removeEmptyFolders(innermost: string, outermost: string): Promise<void> {
  await rmdir(innermost)
  if (innermost !== outermost) await removeEmptyFolders(path.dirname(innermost), outermost)
}
