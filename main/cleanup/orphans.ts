import { readdir } from 'node:fs/promises'
import path from 'node:path'

import { application } from '../core/application'
import { mayGetRowsBack } from '../files/store/pendingRestore'
import {
  type CleanupWork,
  type CleanupIssue,
  type CleanupStep,
  type CleanupTarget,
  collectOwnedTargets,
  inspectTarget,
  measurePaths,
  removeCleanupTarget,
} from './targets'

const files: CleanupWork = {
  async inspect() {
    const report = await application.get('FileManager').inspectOrphanFiles()
    const isWhole = report.outcome === 'completed' && report.statFailedCount === 0
    return {
      bytes: report.outcome === 'completed' ? report.plannedDeleteBytes : 0,
      issues: isWhole ? [] : [{ item: 'orphan_files', reason: 'inspection_failed' }],
    }
  },
  async run() {
    const { outcome, actualDeleteCount, statFailedCount } = await application
      .get('FileManager')
      .cleanupOrphanFiles()
    const cleared: CleanupStep[] = actualDeleteCount > 0 ? ['cleared'] : []
    if (outcome === 'partial') return [...cleared, 'failed']
    if (outcome !== 'completed') return [outcome === 'aborted' ? 'skipped' : 'failed']
    if (statFailedCount > 0) return [...cleared, 'failed']
    return cleared.length > 0 ? cleared : ['not_found']
  },
}

/** Work on what `collect` finds; it looks again before anything is removed. */
function workOn<Target extends CleanupTarget>(
  collect: () => Promise<{ targets: Target[]; issues: CleanupIssue[] }>,
  remove: (target: Target) => Promise<CleanupStep>,
): CleanupWork {
  return {
    async inspect() {
      const { targets, issues } = await collect()
      const measured = await measurePaths(targets)
      return { bytes: measured.bytes, issues: [...issues, ...measured.issues] }
    },
    async run() {
      const { targets, issues } = await collect()
      const steps = await Promise.all(targets.map(remove))
      return [...steps, ...issues.map(() => 'skipped' as const)]
    },
  }
}

interface BaseTarget extends CleanupTarget {
  baseId: string
}

const knowledgeBases = workOn(collectOrphanKnowledgeTargets, removeOrphanKnowledgeTarget)

async function collectOrphanKnowledgeTargets(): Promise<{ targets: BaseTarget[]; issues: CleanupIssue[] }> {
  const item = 'orphan_knowledge_bases'
  const unseen: CleanupIssue = { item, reason: 'inspection_failed' }
  if (mayGetRowsBack()) return { targets: [], issues: [unseen] }
  const { rootPath, artifacts, complete } = await application
    .get('KnowledgeService')
    .inspectOrphanBaseArtifacts()
  const incomplete = complete ? [] : [unseen]
  const root = await inspectTarget({ item, path: rootPath, kind: 'directory' })
  if (root === 'missing') return { targets: [], issues: incomplete }
  if (root === 'invalid') return { targets: [], issues: [{ item, reason: 'unsafe_target' }] }
  const { targets, issues } = await collectOwnedTargets(
    artifacts.map(({ baseId, path: place }) => ({
      item: `${item}:${baseId}`,
      path: place,
      kind: 'directory' as const,
      baseId,
    })),
  )
  return { targets, issues: [...issues, ...incomplete] }
}

async function removeOrphanKnowledgeTarget(target: BaseTarget): Promise<CleanupStep> {
  if (mayGetRowsBack()) return 'skipped'
  const verdict = await inspectTarget(target)
  if (verdict !== 'valid') return verdict === 'missing' ? 'not_found' : 'skipped'
  const isRemoved = await application.get('KnowledgeService').removeOrphanBaseArtifacts(target.baseId)
  return isRemoved ? 'cleared' : 'not_found'
}

/** Databases of restores that have failed after all. Their backups are still where they were. */
const failedRestores = workOn(collectFailedRestores, removeCleanupTarget)

async function collectFailedRestores() {
  const userData = application.getPath('app.userdata')
  const names = (await readdir(userData)).filter((name) => /^work-failed-[\w-]+\.sqlite$/.test(name))
  return collectOwnedTargets(
    names.map((name) => ({ item: 'restore_data', path: path.join(userData, name), kind: 'file' as const })),
  )
}

/** Whoever keeps something that can lose its owner adds a line here. */
export const SWEEPS: Readonly<Record<string, CleanupWork>> = {
  orphan_files: files,
  orphan_knowledge_bases: knowledgeBases,
  restore_data: failedRestores,
}
