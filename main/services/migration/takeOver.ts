import { existsSync, readFileSync } from 'node:fs'
import path from 'node:path'

import { LEGACY_AGENTS_TABLES, type LEGACY_TABLES } from '@shared/data/legacyNames'
import type { MigrationProgress } from '@shared/ipc/migration'
import { parseJSON } from '@shared/utils/parseJson'

import { application } from '../../core/application'
import { t } from '../../core/i18n'
import { migrate, type MigrationResult } from '../../data/migration/engine'
import { createSources } from '../../data/migration/sources/createSources'
import { findDamagedTables } from '../../data/migration/sources/findDamagedTables'
import { KnowledgeVectorSourceReader } from '../../data/migration/sources/KnowledgeVectorSourceReader'
import { openCopy } from '../../data/migration/sources/openCopy'
import type { Migrator, MigratorId } from '../../data/migration/types'
import { copiesFolder, exportStores, removeExport } from './export/exportStores'

/** How much of the time the browser's stores take. */
const EXPORT_SHARE = 0.25

/** What the state of the old window held above all, and what its tables did. */
const IN_STATE = ['assistant', 'provider_model', 'mcp_server', 'knowledge', 'preferences'] as const
const IN_TABLES = ['chat', 'file', 'translate'] as const
const BY_TABLE: Partial<Record<string, MigratorId>> = {
  topics: 'chat',
  message_blocks: 'chat',
  files: 'file',
  knowledge_notes: 'knowledge',
  translate_history: 'translate',
  translate_languages: 'translate',
  phrases: 'prompt',
  settings: 'preferences',
} satisfies Record<(typeof LEGACY_TABLES)[number], MigratorId>

type Publish = (progress: Pick<MigrationProgress, 'stage' | 'overallProgress' | 'migrators'>) => void

/** A part of the old data can't be read now; perhaps it can once the person has done something about it. */
export class IncompleteOldData extends Error {
  constructor(lost: readonly MigratorId[]) {
    const parts = lost.map((id) => t(`migration.migrators.${id}`)).join(', ')
    super(t('migration.errors.incomplete', { parts }))
  }
}

/**
 * The whole way from the old data in the user data to the new database. Nothing old is changed. Once it is done nobody
 * is asked for them again, so it begins without a part of them only when the person has said so.
 */
export async function takeOver(
  migrators: readonly Migrator[],
  mayBeIncomplete: boolean,
  publish: Publish,
): Promise<MigrationResult> {
  publish({ stage: 'export', overallProgress: 0, migrators: [] })
  try {
    const stores = await exportStores((share) =>
      publish({ stage: 'export', overallProgress: 100 * EXPORT_SHARE * share, migrators: [] }),
    )
    // Else everything would pass for taken over, and nobody would ever be asked again.
    const hasTables = stores.tables.tableExists('topics')
    if (!stores.reduxState && !hasTables) {
      throw new Error(t('migration.errors.nothing_found', { folder: application.getPath('app.userdata') }))
    }
    using agents = openAgentsDatabase()
    const lost = new Set<MigratorId>([
      ...(stores.reduxState ? [] : IN_STATE),
      ...(hasTables ? stores.damaged.flatMap((table) => BY_TABLE[table] ?? []) : IN_TABLES),
    ])
    // Their migrator takes the rest of them, and names what is missing.
    const isWhole = !agents || findDamagedTables(agents.db, LEGACY_AGENTS_TABLES).length === 0
    if (!mayBeIncomplete && (lost.size > 0 || !isWhole))
      throw new IncompleteOldData([...lost, ...(isWhole ? [] : ['agents' as const])])
    const sources = await createSources({
      ...stores,
      dexieExport: stores.tables,
      electronStore: readConfig(),
      agents: agents?.db,
      knowledgeVectorSource: new KnowledgeVectorSourceReader(
        application.getPath('feature.knowledgebase.data'),
        copiesFolder(),
      ),
    })
    return await migrate({
      databaseFile: application.getPath('app.database.file'),
      schema: application.getPath('app.database.migrations'),
      migrators,
      sources,
      unreadable: stores.unreadable,
      // Half of the data is better than none, but nobody may take it for all.
      lost: [...lost],
      onProgress: (progress) =>
        publish({
          stage: 'migration',
          migrators: progress.migrators,
          overallProgress: 100 * EXPORT_SHARE + (1 - EXPORT_SHARE) * progress.overallProgress,
        }),
    })
  } finally {
    await removeExport()
  }
}

function openAgentsDatabase() {
  const places = [application.getPath('app.userdata.data'), application.getPath('app.userdata')]
  const file = places.map((folder) => path.join(folder, 'agents.db')).find((place) => existsSync(place))
  return file ? openCopy(file, copiesFolder()) : undefined
}

function readConfig(): unknown {
  const file = path.join(application.getPath('app.userdata'), 'config.json')
  return existsSync(file) ? parseJSON(readFileSync(file, 'utf8')) : undefined
}
