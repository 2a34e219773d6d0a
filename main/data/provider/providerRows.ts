import { DataApiErrorFactory, isDataApiNotFoundError } from '@shared/data/api/errors'
import type { Move } from '@shared/data/api/order'
import { type ApiKeyEntry, DEFAULT_PROVIDER_SETTINGS, type Provider } from '@shared/data/provider'
import { and, eq, getTableColumns, sql } from 'drizzle-orm'

import { prepareOnce } from '../db/dataSource'
import type { DbOrTx, Tx } from '../db/DbService'
import { applyMoves } from '../db/orderKeys'
import { providerLogoFileRefTable, userProviderTable } from '../db/schema'
import { getLogoUrl } from '../file/logoSlot'
import { buildApiFeaturesBaseline } from './presetDifferences'
import { providerRegistryService } from './ProviderRegistryService'

export type ProviderRow = typeof userProviderTable.$inferSelect

const queries = prepareOnce((db) => {
  const isMeant = eq(userProviderTable.providerId, sql.placeholder('providerId'))
  const providers = () =>
    db
      .select({ ...getTableColumns(userProviderTable), logoFileId: providerLogoFileRefTable.fileEntryId })
      .from(userProviderTable)
      .leftJoin(
        providerLogoFileRefTable,
        and(
          eq(providerLogoFileRefTable.sourceId, userProviderTable.providerId),
          eq(providerLogoFileRefTable.role, 'logo'),
        ),
      )
      .$dynamic()
  return {
    all: providers().orderBy(userProviderTable.orderKey, userProviderTable.providerId).prepare(),
    byId: providers().where(isMeant).prepare(),
    keys: db.select({ apiKeys: userProviderTable.apiKeys }).from(userProviderTable).where(isMeant).prepare(),
  }
})

export const readProviders = (db: DbOrTx, enabled?: boolean): Provider[] =>
  queries(db)
    .all.all()
    .filter(({ isEnabled }) => enabled === undefined || isEnabled === enabled)
    .map(rowToRuntimeProvider)

export function readProviderRow(db: DbOrTx, providerId: string) {
  const row = queries(db).byId.get({ providerId })
  if (!row) throw DataApiErrorFactory.notFound('Provider', providerId)
  return row
}

export const readProvider = (db: DbOrTx, providerId: string): Provider =>
  rowToRuntimeProvider(readProviderRow(db, providerId))

export function readKeys(db: DbOrTx, providerId: string): ApiKeyEntry[] {
  const row = queries(db).keys.get({ providerId })
  if (!row) throw DataApiErrorFactory.notFound('Provider', providerId)
  return row.apiKeys ?? []
}

/** Fields that are undefined stay. */
export function writeProviderTx(tx: Tx, providerId: string, values: Partial<ProviderRow>): void {
  const isGiven = Object.values(values).some((value) => value !== undefined)
  if (isGiven)
    tx.update(userProviderTable).set(values).where(eq(userProviderTable.providerId, providerId)).run()
}

export function moveProvidersTx(tx: Tx, moves: readonly Move[]): void {
  try {
    applyMoves(tx, userProviderTable, moves, { pkColumn: userProviderTable.providerId })
  } catch (error) {
    rethrowOrderError(error)
  }
}

function rethrowOrderError(error: unknown): never {
  if (isDataApiNotFoundError(error) && error.details?.['resource'] === 'user_provider') {
    throw DataApiErrorFactory.notFound('Provider', String(error.details['id']))
  }
  throw error
}

function rowToRuntimeProvider(row: ProviderRow & { logoFileId: string | null }): Provider {
  const { providerId, presetProviderId, logoFileId } = row
  const { apiFeatures, serverTools, ...preset } = providerRegistryService.getProviderDisplayMetadata(
    providerId,
    presetProviderId,
  )
  const defaultChatEndpoint = row.defaultChatEndpoint ?? preset.defaultChatEndpoint
  return {
    ...preset,
    id: providerId,
    presetProviderId: presetProviderId ?? undefined,
    name: row.name,
    logo: row.logoKey ?? undefined,
    logoSrc: logoFileId ? getLogoUrl(logoFileId) : undefined,
    serverTools: serverTools ?? [],
    endpointConfigs:
      providerRegistryService.mergeEndpointConfigs(
        row.endpointConfigs,
        providerId,
        presetProviderId,
        defaultChatEndpoint,
      ) ?? undefined,
    defaultChatEndpoint,
    apiKeys: (row.apiKeys ?? []).map(({ id, label, isEnabled }) => ({ id, label, isEnabled })),
    authType: row.authConfig?.type ?? 'api-key',
    apiFeatures: { ...buildApiFeaturesBaseline(apiFeatures), ...row.apiFeatures },
    settings: { ...DEFAULT_PROVIDER_SETTINGS, ...row.providerSettings },
    isEnabled: row.isEnabled,
  }
}
