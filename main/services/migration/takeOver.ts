import { existsSync, readFileSync } from 'node:fs'
import path from 'node:path'

import type { MigrationProgress } from '@shared/ipc/migration'
import { parseJSON } from '@shared/utils/parseJson'

import { application } from '../../core/application'
import { t } from '../../core/i18n'
import { migrate, type MigrationResult } from '../../data/migration/engine'
import { createSources } from '../../data/migration/sources/createSources'
import { KnowledgeVectorSourceReader } from '../../data/migration/sources/KnowledgeVectorSourceReader'
import { openCopy } from '../../data/migration/sources/openCopy'
import type { Migrator } from '../../data/migration/types'
import { copiesFolder, exportStores, removeExport } from './export/exportStores'

/** How much of the time the browser's stores take. */
const EXPORT_SHARE = 0.25

/** What the state of the old window held above all, and what its tables did. */
const IN_STATE = ['assistant', 'provider_model', 'mcp_server', 'knowledge', 'preferences'] as const
const IN_TABLES = ['chat', 'file', 'translate'] as const

type Publish = (progress: Pick<MigrationProgress, 'stage' | 'overallProgress' | 'migrators'>) => void

/** The whole way from the old data in the user data to the new database. Nothing old is changed. */
export async function takeOver(migrators: readonly Migrator[], publish: Publish): Promise<MigrationResult> {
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
      lost: [...(stores.reduxState ? [] : IN_STATE), ...(hasTables ? [] : IN_TABLES)],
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
