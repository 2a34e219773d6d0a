import type { Dirent } from 'node:fs'
import { readdir } from 'node:fs/promises'
import path from 'node:path'

import { LEGACY_AGENTS_TABLES } from '@shared/data/legacyNames'

import { loggerService } from '../../core/logger'
import type { CleanupTarget } from '../targets'
import { type LegacyCleanupPlan, mayGo, refuse } from './plan'
import {
  SQLITE_SIDECAR_SUFFIXES,
  sqliteFileSetsAreIdentical,
  sqliteHasAnyTable,
  sqliteHasTable,
} from './sqliteFiles'

const logger = loggerService.withContext('CacheCleanup')

/** Databases of the previous generation, known by their tables: what is called so and holds others stays. */

export async function collectAgentsDatabases(
  plan: LegacyCleanupPlan,
  legacyAgentsPath: string,
  rootLegacyAgentsPath: string,
): Promise<void> {
  const item = 'legacy_agents_database'
  if (!(await mayGo(plan, { item, path: legacyAgentsPath, kind: 'file' }))) return
  try {
    if (!(await sqliteHasAnyTable(legacyAgentsPath, LEGACY_AGENTS_TABLES)))
      return refuse(plan, item, 'invalid_data')
  } catch (error) {
    logger.warn('Failed to validate legacy agents database', error)
    return refuse(plan, item, 'invalid_data')
  }
  await addSqliteTargetWithSidecars(plan, legacyAgentsPath, item)

  const copy = 'legacy_agents_root_duplicate'
  if (!(await mayGo(plan, { item: copy, path: rootLegacyAgentsPath, kind: 'file' }))) return
  try {
    if (!(await sqliteFileSetsAreIdentical(legacyAgentsPath, rootLegacyAgentsPath)))
      return refuse(plan, copy, 'unsafe_target')
  } catch (error) {
    logger.warn('Failed to compare legacy agents database copies', error)
    return refuse(plan, copy, 'inspection_failed')
  }
  await addSqliteTargetWithSidecars(plan, rootLegacyAgentsPath, copy)
}

export async function collectMemoryDatabase(
  plan: LegacyCleanupPlan,
  file: string,
  item: string,
): Promise<void> {
  if (!(await mayGo(plan, { item, path: file, kind: 'file' }))) return
  try {
    if (!(await sqliteHasTable(file, 'memories', ['id', 'memory']))) return refuse(plan, item, 'invalid_data')
  } catch (error) {
    logger.warn('Failed to validate legacy memory database', error)
    return refuse(plan, item, 'invalid_data')
  }
  await addSqliteTargetWithSidecars(plan, file, item)
}

const VECTOR_COLUMNS = ['id', 'pageContent', 'uniqueLoaderId', 'source', 'vector']

/** They lie among the folders of today's knowledge bases, which nothing here touches. */
export async function collectKnowledgeDatabases(
  plan: LegacyCleanupPlan,
  knowledgeRoot: string,
): Promise<void> {
  const item = 'legacy_knowledge_databases'
  if (!(await mayGo(plan, { item, path: knowledgeRoot, kind: 'directory' }))) return
  let entries: Dirent[]
  try {
    entries = await readdir(knowledgeRoot, { withFileTypes: true })
  } catch (error) {
    logger.warn('Failed to enumerate legacy knowledge databases', error)
    return refuse(plan, item, 'inspection_failed')
  }
  for (const entry of entries) {
    if (entry.isSymbolicLink()) refuse(plan, item, 'unsafe_target')
    if (!entry.isFile() || SQLITE_SIDECAR_SUFFIXES.some((suffix) => entry.name.endsWith(suffix))) continue
    const file = path.join(knowledgeRoot, entry.name)
    try {
      if (!(await sqliteHasTable(file, 'vectors', VECTOR_COLUMNS))) continue
    } catch (error) {
      logger.debug('Skipped non-v1 knowledge file', { file }, error)
      continue
    }
    await addSqliteTargetWithSidecars(plan, file, item)
  }
}

/** The database itself has been inspected already. */
async function addSqliteTargetWithSidecars(
  plan: LegacyCleanupPlan,
  file: string,
  item: string,
): Promise<void> {
  plan.targets.push({ item, path: file, kind: 'file' })
  for (const suffix of SQLITE_SIDECAR_SUFFIXES) {
    const sidecar: CleanupTarget = { item, path: file + suffix, kind: 'file' }
    if (await mayGo(plan, sidecar)) plan.targets.push(sidecar)
  }
}
