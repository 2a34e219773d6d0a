import { DataApiErrorFactory } from '@shared/data/api/errors'
import type { Move } from '@shared/data/api/order'
import type { CreateMiniApp, MiniApp, MiniAppStatus, UpdateMiniApp } from '@shared/data/miniApp'
import { PRESETS_MINI_APPS } from '@shared/data/presets/miniApps'
import { and, eq, ne, sql } from 'drizzle-orm'

import { loggerService } from '../../core/logger'
import { notifyDataApiDataChange } from '../api/dataChange'
import { defaultHandlersFor, withSqliteErrors } from '../db/constraints'
import { applicationDatabase, type DataSource, isOneOf } from '../db/dataSource'
import type { DbOrTx, Tx } from '../db/DbService'
import { applyMoves, computeNewOrderKey, insertWithOrderKey } from '../db/orderKeys'
import { nullsToUndefined, timesOf } from '../db/rows'
import { miniAppLogoFileRefTable, miniAppTable } from '../db/schema'
import { getLogoUrl, reconcileLogoSlotTx } from '../file/logoSlot'
import { registerDataService } from '../registry'

const logger = loggerService.withContext('DataApi:MiniAppService')

/** Web apps that open in tabs: those that are shipped, which can be hidden, and the user's own. */
export class MiniAppService {
  constructor(private readonly database: DataSource = applicationDatabase) {}

  getByAppId(appId: string): MiniApp {
    return readMiniApp(this.database.getDb(), appId)
  }

  /** Pinned apps first, hidden ones last. */
  list({ status }: { status?: MiniAppStatus } = {}): MiniApp[] {
    return selectMiniApps(this.database.getDb())
      .where(status && eq(miniAppTable.status, status))
      .orderBy(
        sql`case ${miniAppTable.status} when 'pinned' then 0 when 'enabled' then 1 else 2 end`,
        miniAppTable.orderKey,
        miniAppTable.appId,
      )
      .all()
      .map(toMiniApp)
  }

  /** At the end of the apps that are shown. */
  create({ appId, name, url, logo }: CreateMiniApp): MiniApp {
    if (PRESETS_MINI_APPS.some((preset) => preset.id === appId)) {
      const message = `MiniApp with appId "${appId}" is a preset app and cannot be recreated`
      throw DataApiErrorFactory.conflict(message, 'MiniApp')
    }
    const miniApp = this.write(appId, (tx) => {
      insertWithOrderKey(
        tx,
        miniAppTable,
        { appId, name, url, status: 'enabled' },
        { scope: isInListOf('enabled') },
      )
      // The logo file refers to the row.
      const slot = reconcileLogoSlotTx(tx, miniAppLogoFileRefTable, appId, logo)
      if (slot) tx.update(miniAppTable).set(slot).where(hasId(appId)).run()
      return readMiniApp(tx, appId)
    })
    logger.info('Created custom miniapp', { appId, orderKey: miniApp.orderKey })
    announce('membership', [appId])
    return miniApp
  }

  update(appId: string, { status, ...fields }: UpdateMiniApp): MiniApp {
    const changed = Object.entries({ ...fields, status }).flatMap(([field, value]) =>
      value === undefined ? [] : [field],
    )
    if (changed.length === 0) {
      const reason = `No updatable fields provided for "${appId}"`
      throw DataApiErrorFactory.validation({ _root: [reason] }, 'No applicable fields to update')
    }
    const miniApp = this.write(appId, (tx) => {
      const current = readMiniApp(tx, appId)
      if (current.presetMiniAppId !== null && changed.some((field) => field !== 'status')) {
        throw DataApiErrorFactory.invalidOperation(
          `update miniapp ${appId}`,
          'preset-derived miniapp user-facing fields cannot be edited',
        )
      }
      const { logo, ...columns } = fields
      tx.update(miniAppTable)
        .set({
          ...columns,
          ...reconcileLogoSlotTx(tx, miniAppLogoFileRefTable, appId, logo),
          ...(status &&
            status !== current.status && { status, orderKey: keyAfterChange(tx, current, status) }),
          updatedAt: Date.now(),
        })
        .where(hasId(appId))
        .run()
      return readMiniApp(tx, appId)
    })
    logger.info('Updated miniapp', { appId, changes: changed })
    announce('projection', [appId])
    return miniApp
  }

  /** With its reference to a logo file. */
  delete(appId: string): void {
    this.write(appId, (tx) => {
      if (readMiniApp(tx, appId).presetMiniAppId !== null) {
        throw DataApiErrorFactory.invalidOperation(
          `delete miniapp ${appId}`,
          'preset-derived miniapp cannot be deleted; use PATCH with status="disabled" to hide',
        )
      }
      tx.delete(miniAppTable).where(hasId(appId)).run()
    })
    logger.info('Deleted miniapp', { appId })
    announce('membership', [appId])
  }

  reorder(moves: Move[]): void {
    if (moves.length === 0) return
    const ids = moves.map((move) => move.id)
    this.write('multiple', (tx) => {
      const isHidden = readLists(tx, moves)
      if (new Set(ids.map(isHidden)).size > 1) {
        const message = 'MiniApp reorder batch cannot span visible and hidden lists'
        throw DataApiErrorFactory.validation({ _root: [message] }, message)
      }
      const strayAnchor = moves.flatMap(anchorIdOf).find((id) => isHidden(id) !== isHidden(ids[0]!))
      if (strayAnchor) throw DataApiErrorFactory.notFound('MiniApp', strayAnchor)
      const scope = isInListOf(isHidden(ids[0]!) ? 'disabled' : 'enabled')
      applyMoves(tx, miniAppTable, moves, { pkColumn: miniAppTable.appId, scope })
    })
    logger.info('Reordered miniApps', { count: moves.length })
    announce('projection', ids)
  }

  private write<T>(id: string, work: (tx: Tx) => T): T {
    return withSqliteErrors(() => this.database.withWriteTx(work), defaultHandlersFor('MiniApp', id))
  }
}

export const miniAppService = new MiniAppService()
registerDataService('MiniAppService', miniAppService)

const hasId = (appId: string) => eq(miniAppTable.appId, appId)

/** Apps that are shown share one order, pinned or not; hidden ones have their own. */
const isInListOf = (status: MiniAppStatus) =>
  status === 'disabled' ? eq(miniAppTable.status, status) : ne(miniAppTable.status, 'disabled')

const anchorIdOf = ({ anchor }: Move): string[] =>
  'before' in anchor ? [anchor.before] : 'after' in anchor ? [anchor.after] : []

/** Tells of each app that the moves name whether it is hidden. */
function readLists(tx: Tx, moves: readonly Move[]): (appId: string) => boolean {
  const named = moves.flatMap((move) => [move.id, ...anchorIdOf(move)])
  const { appId, status } = miniAppTable
  const rows = tx.select({ appId, status }).from(miniAppTable).where(isOneOf(appId, named)).all()
  const statusOf = new Map(rows.map((row) => [row.appId, row.status]))
  const missing = named.find((id) => !statusOf.has(id))
  if (missing !== undefined) throw DataApiErrorFactory.notFound('MiniApp', missing)
  return (id) => statusOf.get(id) === 'disabled'
}

/**
 * Pinning leaves an app at its place among those that are shown; hiding and showing bring it to the end of the
 * other list.
 */
function keyAfterChange(tx: Tx, { appId, status, orderKey }: MiniApp, newStatus: MiniAppStatus): string {
  const place = { pkColumn: miniAppTable.appId, scope: isInListOf(newStatus), excludePkValue: appId }
  if (status === 'disabled' || newStatus === 'disabled') {
    return computeNewOrderKey(tx, miniAppTable, { position: 'last' }, place)
  }
  const sameKey = and(place.scope, eq(miniAppTable.orderKey, orderKey), ne(miniAppTable.appId, appId))
  const twin = tx.select({ id: miniAppTable.appId }).from(miniAppTable).where(sameKey).get()
  if (!twin) return orderKey
  const anchor = status === 'enabled' ? { before: twin.id } : { after: twin.id }
  return computeNewOrderKey(tx, miniAppTable, anchor, place)
}

const selectMiniApps = (db: DbOrTx) =>
  db
    .select({ row: miniAppTable, logoFileId: miniAppLogoFileRefTable.fileEntryId })
    .from(miniAppTable)
    .leftJoin(miniAppLogoFileRefTable, eq(miniAppLogoFileRefTable.sourceId, miniAppTable.appId))
    .$dynamic()

type SelectedMiniApp = NonNullable<ReturnType<ReturnType<typeof selectMiniApps>['get']>>

function readMiniApp(db: DbOrTx, appId: string): MiniApp {
  const found = selectMiniApps(db).where(hasId(appId)).get()
  if (!found) throw DataApiErrorFactory.notFound('MiniApp', appId)
  return toMiniApp(found)
}

function toMiniApp({ row, logoFileId }: SelectedMiniApp): MiniApp {
  const { appId, presetMiniAppId, name, url, logoKey, status, orderKey } = row
  const { bordered, background, supportedRegions, configuration, nameKey } = row
  return {
    appId,
    presetMiniAppId,
    name,
    url,
    ...(logoKey !== null && { logo: logoKey }),
    ...(logoFileId !== null && { logoSrc: getLogoUrl(logoFileId) }),
    status,
    orderKey,
    ...timesOf(row),
    ...(presetMiniAppId !== null &&
      nullsToUndefined({ bordered, background, supportedRegions, configuration, nameKey })),
  }
}

function announce(kind: 'membership' | 'projection', entityIds: string[]): void {
  notifyDataApiDataChange([
    { endpoint: '/mini-apps', kind, entityIds },
    { endpoint: '/mini-apps/:appId', entityIds },
  ])
}
