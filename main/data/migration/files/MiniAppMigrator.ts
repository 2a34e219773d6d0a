import { readFile } from 'node:fs/promises'
import path from 'node:path'

import { MiniAppIdSchema, type MiniAppStatus, MiniAppUrlSchema } from '@shared/data/miniApp'
import { PRESETS_MINI_APPS } from '@shared/data/presets/miniApps'
import { isRecord } from '@shared/utils/isRecord'
import { count } from 'drizzle-orm'
import { v4 } from 'uuid'

import { application } from '../../../core/application'
import { isNodeError } from '../../../core/fs'
import { loggerService } from '../../../core/logger'
import { generateOrderKeySequenceBetween } from '../../db/orderKeys'
import { miniAppLogoFileRefTable, miniAppTable } from '../../db/schema'
import { shippedOf } from '../../db/seeds/lists'
import { reconcileLogoSlotTx } from '../../file/logoSlot'
import { readList, readText } from '../legacyValues'
import { storeEntityPicture } from '../pictures'
import { isPictureText } from '../storeFile'
import type { MigrationContext, Migrator } from '../types'
import { writeEach } from '../writeEach'

const logger = loggerService.withContext('Migration')

interface OldApp {
  app: unknown
  status: MiniAppStatus
}

/** Web apps: where the user has put those that are shipped, and the user's own. */
export class MiniAppMigrator implements Migrator {
  readonly id = 'miniapp'
  private apps: OldApp[] = []

  async prepare({ old }: MigrationContext): Promise<number> {
    const listed = [
      ...readList(old.find('miniAppsPinned')).map((app): OldApp => ({ app, status: 'pinned' })),
      ...readList(old.find('miniAppsShown')).map((app): OldApp => ({ app, status: 'enabled' })),
      ...readList(old.find('miniAppsHidden')).map((app): OldApp => ({ app, status: 'disabled' })),
    ]
    this.apps = mergeApps(listed, await loadCustomMiniApps())
    return this.apps.length
  }

  async execute(context: MigrationContext): Promise<void> {
    const orderKeys = generateOrderKeySequenceBetween(undefined, undefined, this.apps.length)
    const store = {
      database: context.database,
      filesFolder: application.getPath('feature.files.data'),
    }
    const rows: { row: typeof miniAppTable.$inferInsert; logoFileId: string | undefined }[] = []
    for (const [index, { app, status }] of this.apps.entries()) {
      const row = isRecord(app) ? transformMiniApp(app) : undefined
      if (!row) {
        context.skip('damaged', (isRecord(app) && readText(app.name)) || '')
        continue
      }
      const logo = (isRecord(app) && !row.presetMiniAppId && readText(app.logo)) || ''
      const entry = { name: 'logo', cleanupPolicy: 'delete_when_unreferenced' } as const
      const logoFileId = isPictureText(logo) ? await storeEntityPicture(logo, store, entry) : undefined
      rows.push({ row: { ...row, status, orderKey: orderKeys[index]! }, logoFileId })
    }
    await writeEach(context, rows, {
      nameOf: ({ row }) => row.name,
      write(tx, { row, logoFileId }) {
        tx.insert(miniAppTable).values(row).run()
        const logo = logoFileId && ({ kind: 'file', fileId: logoFileId } as const)
        if (logo) reconcileLogoSlotTx(tx, miniAppLogoFileRefTable, row.appId, logo)
      },
    })
  }

  validate({ database }: MigrationContext): number {
    return database.getDb().select({ count: count() }).from(miniAppTable).get()!.count
  }
}

/** The user's own apps stand in a file as well, which knows more of them. */
function mergeApps(listed: readonly OldApp[], own: readonly unknown[]): OldApp[] {
  const apps = new Map<unknown, OldApp>()
  for (const { app, status } of [...listed, ...own.map((app): OldApp => ({ app, status: 'enabled' }))]) {
    // What can't be read counts by itself.
    const key = (isRecord(app) && readText(app.id)) || Symbol('odd')
    const known = apps.get(key)
    const more = isRecord(known?.app) ? known.app : {}
    apps.set(key, known ? { app: { ...more, ...(app as object) }, status: known.status } : { app, status })
  }
  return [...apps.values()]
}

async function loadCustomMiniApps(): Promise<unknown[]> {
  const file = path.join(application.getPath('feature.files.data'), 'custom-minapps.json')
  try {
    const apps: unknown = JSON.parse(await readFile(file, 'utf8'))
    return Array.isArray(apps)
      ? apps.map((app) => (isRecord(app) ? { ...app, type: 'Custom' } : app))
      : [apps]
  } catch (error) {
    if (isNodeError(error, 'ENOENT')) return []
    logger.warn('The list of own mini apps could not be read', error as Error)
    return [undefined] // One line in the report; the file stays where it is.
  }
}

function transformMiniApp(
  app: Record<string, unknown>,
): Omit<typeof miniAppTable.$inferInsert, 'orderKey'> | undefined {
  const preset = app.type === 'Custom' ? undefined : PRESETS_MINI_APPS.find(({ id }) => id === app.id)
  if (preset) return { ...shippedOf(preset), appId: preset.id, presetMiniAppId: preset.id }
  const url = MiniAppUrlSchema.safeParse(app.url).data
  if (!url) return undefined
  // A shipped app keeps its id, also for the next start, which adds those that are missing.
  const isFree =
    MiniAppIdSchema.safeParse(app.id).success && !PRESETS_MINI_APPS.some(({ id }) => id === app.id)
  const logo = readText(app.logo)
  return {
    appId: isFree ? (app.id as string) : v4(),
    name: readText(app.name)?.trim() || new URL(url).hostname,
    url,
    logoKey: logo && /^(?:[\w-]+$|https?:)/.test(logo) ? logo : null,
    bordered: [app.bordered, app.bodered, true].find((value) => typeof value === 'boolean'),
    background: readText(app.background) ?? null,
  }
}
