import path from 'node:path'

import { application } from '../../core/application'
import { isPathInside } from '../../core/fs'

import { isLegacyDataSettled } from '../../data/db/migrationStatus'
import { readEarlierFiles } from '../../services/userData/ownEntries'
import {
  type CleanupStep,
  type CleanupTarget,
  type CleanupWork,
  collectOwnedTargets,
  measurePaths,
  mergeMeasurements,
  removeCleanupTarget,
} from '../targets'
import { collectAgentsDatabases, collectKnowledgeDatabases, collectMemoryDatabase } from './databases'
import { applyJsonMutation, collectLegacyHomeConfig } from './homeConfig'
import type { LegacyCleanupPlan } from './plan'
import { SQLITE_SIDECAR_SUFFIXES } from './sqliteFiles'
import { findLegacyWorkspaces } from './workspaces'

/** Before its data were taken over they are all there is of them. */
export const isLegacyOffered = (): boolean => isLegacyDataSettled(application.get('DbService').getDb())

export const legacyData: CleanupWork = {
  async inspect() {
    if (!isLegacyOffered()) return { bytes: 0, issues: [] }
    const { targets, mutations, issues } = await collectLegacyCleanupPlan()
    const edits = mutations.map(({ estimatedBytes }) => ({ bytes: estimatedBytes, issues: [] }))
    return mergeMeasurements([await measurePaths(targets), ...edits, { bytes: 0, issues }])
  },
  async run() {
    if (!isLegacyOffered()) return ['skipped']
    const { targets, mutations, issues } = await collectLegacyCleanupPlan()
    const steps: CleanupStep[] = issues.map(() => 'skipped')
    // Backwards, so that a database goes after what lies beside it: alone, that would never be recognised again.
    for (const target of targets.toReversed()) steps.push(await removeCleanupTarget(target))
    for (const mutation of mutations) steps.push(await applyJsonMutation(mutation))
    return steps
  },
}

async function collectLegacyCleanupPlan(): Promise<LegacyCleanupPlan> {
  const plan: LegacyCleanupPlan = { targets: [], mutations: [], issues: [] }
  const paths = getCleanupPaths()
  const workspaces = await findLegacyWorkspaces()
  const [owned] = await Promise.all([
    collectOwnedTargets([...paths.owned, ...workspaces]),
    collectAgentsDatabases(plan, paths.legacyAgents, paths.rootLegacyAgents),
    collectMemoryDatabase(plan, paths.rootLegacyMemory, 'legacy_root_memory_database'),
    collectKnowledgeDatabases(plan, paths.knowledge),
    collectLegacyHomeConfig(plan, paths.homeConfig),
  ])
  const isForeign = findForeignFiles()
  return {
    targets: [...plan.targets, ...owned.targets].filter((target) => !isForeign(target.path)),
    mutations: plan.mutations,
    issues: [...plan.issues, ...owned.issues],
  }
}

/** The folder may have been somebody else's before, with files that only happen to be called so. */
function findForeignFiles(): (place: string) => boolean {
  const userData = application.getPath('app.userdata')
  const foreign = [...readEarlierFiles(userData)].flatMap((entry) =>
    ['', ...SQLITE_SIDECAR_SUFFIXES].map((suffix) => path.join(userData, entry + suffix)),
  )
  return (place) => foreign.some((entry) => isPathInside(place, entry))
}

function getCleanupPaths() {
  const userData = application.getPath('app.userdata')
  const file = (item: string, place: string): CleanupTarget => ({ item, path: place, kind: 'file' })
  const folder = (item: string, place: string): CleanupTarget => ({ item, path: place, kind: 'directory' })
  const database = application.getPath('v1.database.file')
  return {
    /** Known by their places alone. */
    owned: [
      file('legacy_config', path.join(userData, 'config.json')),
      ...['window-state.json', 'miniWindow-state.json', 'quickAssistant-state.json'].map((name) =>
        file(`legacy_window_state:${name}`, path.join(userData, name)),
      ),
      file(
        'legacy_custom_mini_apps',
        path.join(application.getPath('feature.files.data'), 'custom-minapps.json'),
      ),
      folder('legacy_migration_temp', path.join(userData, 'migration_temp')),
      folder('legacy_cli_install', application.getPath('v1.cli.install')),
      ...['', ...SQLITE_SIDECAR_SUFFIXES].map((suffix) => file('legacy_database', database + suffix)),
      folder('legacy_claude_config', application.getPath('v1.agents.claude')),
      // What its window kept in a browser that isn't ours, so that no page reaches it. The folder around the first
      // stays: by it a reset knows the rest of that browser.
      folder('legacy_local_storage', path.join(userData, 'Local Storage/leveldb')),
      folder('legacy_indexeddb', path.join(userData, 'IndexedDB')),
    ],
    legacyAgents: path.join(application.getPath('app.userdata.data'), 'agents.db'),
    rootLegacyAgents: path.join(userData, 'agents.db'),
    rootLegacyMemory: path.join(userData, 'memories.db'),
    knowledge: application.getPath('feature.knowledgebase.data'),
    homeConfig: path.join(application.getPath('zentri.config'), 'config.json'),
  }
}
