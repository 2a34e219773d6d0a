import { DataApiErrorFactory, isDataApiNotFoundError } from '@shared/data/api/errors'
import type { Anchor, Move } from '@shared/data/api/order'
import type { EndpointType } from '@shared/data/model'
import {
  type ApiFeatures,
  type ApiKeyEntry,
  type ApiKeyInput,
  type AuthConfig,
  type CreateProviderDto,
  type CredentialReceipt,
  DEFAULT_API_FEATURES,
  DEFAULT_PROVIDER_SETTINGS,
  type EndpointConfigs,
  keepStoredSecret,
  maskApiKey,
  type Provider,
  type UpdateProviderDto,
  ZENTRIAI_PROVIDER_ID,
} from '@shared/data/provider'
import { and, eq, getTableColumns, sql } from 'drizzle-orm'
import { v4 } from 'uuid'

import { application } from '../../core/application'
import { loggerService } from '../../core/logger'
import { notifyDataApiDataChange } from '../api/dataChange'
import { withSqliteErrors } from '../db/constraints'
import { applicationDatabase, type DataSource, prepareOnce } from '../db/dataSource'
import type { DbOrTx, Tx } from '../db/DbService'
import { applyMoves, insertManyWithOrderKey, insertWithOrderKey } from '../db/orderKeys'
import { providerLogoFileRefTable, userModelTable, userProviderTable } from '../db/schema'
import { clearLogoFileTx, getLogoUrl, reconcileLogoSlotTx } from '../file/logoSlot'
import { announceLostModels, assertModelsNotInUseTx, readModelUsersTx } from '../model/modelUse'
import { pinService } from '../pin/PinService'
import { registerDataService } from '../registry'
import { providerRegistryService } from './ProviderRegistryService'

const logger = loggerService.withContext('DataApi:ProviderService')

type ProviderRow = typeof userProviderTable.$inferSelect
export type NewProviderRow = Omit<typeof userProviderTable.$inferInsert, 'orderKey'>

/** A key to send, and how it was chosen. */
interface ResolvedApiKey {
  /** Empty when the provider has no key: the caller decides whether to go without. */
  value: string
  apiKeySelection: CredentialReceipt
}

/**
 * The user's providers and their keys. A row holds only what differs from the provider's preset; every reader
 * gets both merged, and never the text of a key, except from `getApiKeys`, `getAuthConfig` and `resolveApiKey`.
 */
export class ProviderService {
  constructor(private readonly database: DataSource = applicationDatabase) {}

  // ---- reading ----------------------------------------------------------------------------------------

  list({ enabled }: { enabled?: boolean } = {}): Provider[] {
    const rows = queries(this.database.getDb()).all.all()
    return rows
      .filter(({ isEnabled }) => enabled === undefined || isEnabled === enabled)
      .map(rowToRuntimeProvider)
  }

  getByProviderId(providerId: string): Provider {
    return readProvider(this.database.getDb(), providerId)
  }

  /** With its secrets. */
  getAuthConfig(providerId: string): AuthConfig | null {
    return readRow(this.database.getDb(), providerId).authConfig
  }

  // ---- writing ----------------------------------------------------------------------------------------

  /** At the end of the list and disabled, whatever is asked for. */
  create(input: CreateProviderDto): Provider {
    const { providerId, name, presetProviderId = null, logo } = input
    assertManagedZentriAiProviderMutationAllowed(providerId, `create provider ${providerId}`)
    const preset = providerRegistryService.getProviderDisplayMetadata(providerId, presetProviderId)
    const provider = withSqliteErrors(
      () =>
        this.database.withWriteTx((tx) => {
          insertWithOrderKey(
            tx,
            userProviderTable,
            {
              providerId,
              presetProviderId,
              name,
              endpointConfigs: projectEndpointConfigOverrides(
                input.endpointConfigs,
                providerId,
                presetProviderId,
              ),
              defaultChatEndpoint: unlessPreset(input.defaultChatEndpoint, preset.defaultChatEndpoint),
              apiKeys: input.apiKeys ?? [],
              authConfig: input.authConfig ?? null,
              apiFeatures: diffApiFeatures(input.apiFeatures ?? {}, preset.apiFeatures),
              providerSettings: input.providerSettings ?? null,
              isEnabled: false,
            },
            { pkColumn: userProviderTable.providerId },
          )
          // The logo file refers to the row.
          const slot = reconcileLogoSlotTx(tx, providerLogoFileRefTable, providerId, logo)
          if (slot) writeTx(tx, providerId, slot)
          return readProvider(tx, providerId)
        }),
      {
        unique: () => DataApiErrorFactory.conflict(`Provider '${providerId}' already exists`, 'Provider'),
      },
    )
    logger.info('Created provider', { providerId })
    announce('membership', [providerId])
    return provider
  }

  /**
   * Settings and features are changed one by one, everything else whole. Enabling a disabled provider brings it
   * to the top of the list.
   */
  update(providerId: string, patch: UpdateProviderDto): Provider {
    assertManagedZentriAiProviderPatchAllowed(providerId, patch)
    const provider = this.database.withWriteTx((tx) => {
      const row = readRow(tx, providerId)
      const { presetProviderId } = row
      const preset = providerRegistryService.getProviderDisplayMetadata(providerId, presetProviderId)
      const { name, logo, endpointConfigs, defaultChatEndpoint, apiFeatures, providerSettings } = patch
      if (patch.isEnabled && !row.isEnabled) {
        moveTx(tx, [{ id: providerId, anchor: { position: 'first' } }])
      }
      writeTx(tx, providerId, {
        name,
        ...reconcileLogoSlotTx(tx, providerLogoFileRefTable, providerId, logo),
        endpointConfigs:
          endpointConfigs &&
          projectEndpointConfigOverrides(endpointConfigs, providerId, presetProviderId, row.endpointConfigs),
        authConfig: patch.authConfig,
        defaultChatEndpoint:
          defaultChatEndpoint && unlessPreset(defaultChatEndpoint, preset.defaultChatEndpoint),
        apiFeatures:
          apiFeatures && diffApiFeatures({ ...row.apiFeatures, ...apiFeatures }, preset.apiFeatures),
        providerSettings: providerSettings && { ...row.providerSettings, ...providerSettings },
        isEnabled: patch.isEnabled,
      })
      return readProvider(tx, providerId)
    })
    logger.info('Updated provider', { providerId, changes: Object.keys(patch) })
    announce('projection', [providerId])
    // What its models offer follows from its endpoints.
    if (patch.endpointConfigs || patch.defaultChatEndpoint) announceModels()
    return provider
  }

  /** An update by a page: a secret that it was shown masked, or not at all, stays as it is stored. */
  updateKeepingSecrets(providerId: string, patch: UpdateProviderDto): Provider {
    const { authConfig, providerSettings } = patch
    const extraHeaders = providerSettings?.extraHeaders
    if (!authConfig && !extraHeaders) return this.update(providerId, patch)
    const row = readRow(this.database.getDb(), providerId)
    return this.update(providerId, {
      ...patch,
      ...(authConfig && { authConfig: restoreSecrets(authConfig, row.authConfig) }),
      ...(extraHeaders && {
        providerSettings: {
          ...providerSettings,
          extraHeaders: restoreHeaders(extraHeaders, row.providerSettings?.extraHeaders),
        },
      }),
    })
  }

  batchUpsert(rows: readonly NewProviderRow[]): void {
    if (!rows.length) return
    const insertedCount = this.database.withWriteTx((tx) => this.batchUpsertTx(tx, rows))
    logger.info('Batch upserted providers', { insertedCount })
    announce(
      'membership',
      rows.map((row) => row.providerId),
    )
  }

  /** Adds the providers that are missing, in the given order; those that exist stay as they are. */
  batchUpsertTx(tx: Tx, rows: readonly NewProviderRow[]): number {
    const existing = new Set(
      tx
        .select({ id: userProviderTable.providerId })
        .from(userProviderTable)
        .all()
        .map(({ id }) => id),
    )
    const missing = rows.filter((row) => !existing.has(row.providerId))
    return insertManyWithOrderKey(tx, userProviderTable, missing).length
  }

  delete(providerId: string): void {
    const users = this.database.withWriteTx((tx) => {
      const { presetProviderId } = readRow(tx, providerId)
      const isPreset =
        presetProviderId === providerId ||
        (!!presetProviderId && providerRegistryService.isRegistryProvider(providerId))
      if (isPreset) throw DataApiErrorFactory.invalidOperation(`delete preset provider '${providerId}'`)

      const modelIds = tx
        .select({ id: userModelTable.id })
        .from(userModelTable)
        .where(eq(userModelTable.providerId, providerId))
        .all()
        .map(({ id }) => id)
      assertModelsNotInUseTx(tx, modelIds, () => `delete provider ${providerId}`)
      const found = readModelUsersTx(tx, modelIds)
      pinService.purgeForEntitiesTx(tx, 'model', modelIds)
      clearLogoFileTx(tx, providerLogoFileRefTable, providerId)
      tx.delete(userProviderTable).where(eq(userProviderTable.providerId, providerId)).run()
      return found
    })
    logger.info('Deleted provider', { providerId })
    announce('membership', [providerId])
    announceModels()
    announceLostModels(users)
  }

  move(providerId: string, anchor: Anchor): void {
    assertManagedZentriAiProviderMutationAllowed(providerId, `move provider ${providerId}`)
    this.database.withWriteTx((tx) => moveTx(tx, [{ id: providerId, anchor }]))
    logger.info('Moved provider', { providerId, anchor })
    announce('projection', [providerId])
  }

  reorder(moves: Move[]): void {
    for (const { id } of moves) assertManagedZentriAiProviderMutationAllowed(id, `move provider ${id}`)
    this.database.withWriteTx((tx) => moveTx(tx, moves))
    logger.info('Reordered providers', { count: moves.length })
    announce(
      'projection',
      moves.map(({ id }) => id),
    )
  }

  // ---- keys -------------------------------------------------------------------------------------------

  /**
   * The key for the next request: the given one, or the enabled keys in turn. The turn lives in memory alone and
   * begins anew after a restart.
   */
  resolveApiKey(providerId: string, override?: string): ResolvedApiKey {
    const keys = readKeys(this.database.getDb(), providerId)
    if (override !== undefined) {
      const entry = keys.find(({ key }) => key === override)
      return { value: override, apiKeySelection: receipt('matched', entry) }
    }
    const enabled = keys.filter((entry) => entry.isEnabled)
    const entry = enabled.length > 1 ? takeTurn(providerId, enabled) : enabled[0]
    return { value: entry?.key ?? '', apiKeySelection: receipt('explicit', entry) }
  }

  getRotatedApiKey(providerId: string): string {
    return this.resolveApiKey(providerId).value
  }

  /** With their texts. */
  getApiKeys(providerId: string, { enabled = false }: { enabled?: boolean } = {}): ApiKeyEntry[] {
    const keys = readKeys(this.database.getDb(), providerId)
    return enabled ? keys.filter((entry) => entry.isEnabled) : keys
  }

  /** Adding a key that is there already is no error. */
  addApiKey(providerId: string, key: string, label?: string): Provider {
    assertManagedZentriAiProviderMutationAllowed(providerId, `add API key to provider ${providerId}`)
    let isNew = false
    const provider = this.changeKeys(providerId, (keys) => {
      isNew = !keys.some((entry) => entry.key === key)
      return isNew ? [...keys, { id: v4(), key, ...(label && { label }), isEnabled: true }] : keys
    })
    logger.info(isNew ? 'Added API key to provider' : 'API key already exists, skipping', { providerId })
    return provider
  }

  /** An entry without text, or with the masked one, keeps the text that is stored under its id. */
  replaceApiKeys(providerId: string, entries: readonly ApiKeyInput[]): Provider {
    assertManagedZentriAiProviderMutationAllowed(providerId, `replace API keys for provider ${providerId}`)
    const provider = this.changeKeys(providerId, (stored) => normalizeApiKeyEntries(entries, stored))
    logger.info('Replaced provider API keys', { providerId, count: entries.length })
    return provider
  }

  updateApiKey(
    providerId: string,
    keyId: string,
    changes: { key?: string; label?: string; isEnabled?: boolean },
  ): Provider {
    assertManagedZentriAiProviderMutationAllowed(providerId, `update API key for provider ${providerId}`)
    const provider = this.changeKeys(providerId, (keys) => {
      const entry = keys.find(({ id }) => id === keyId)
      if (!entry) throw DataApiErrorFactory.notFound('API key', keyId)
      const key =
        changes.key === undefined
          ? entry.key
          : requireKeyText(keepStoredSecret(changes.key.trim(), entry.key))
      if (keys.some((other) => other !== entry && other.key === key))
        throw duplicate('API key already exists')
      const { label = entry.label, isEnabled = entry.isEnabled } = changes
      const changed: ApiKeyEntry = { id: keyId, key, ...(label && { label }), isEnabled }
      return keys.map((other) => (other === entry ? changed : other))
    })
    logger.info('Updated API key', { providerId, keyId, changes: Object.keys(changes) })
    return provider
  }

  deleteApiKey(providerId: string, keyId: string): Provider {
    assertManagedZentriAiProviderMutationAllowed(providerId, `delete API key from provider ${providerId}`)
    const provider = this.changeKeys(providerId, (keys) => {
      const rest = keys.filter(({ id }) => id !== keyId)
      if (rest.length === keys.length) throw DataApiErrorFactory.notFound('API key', keyId)
      return rest
    })
    logger.info('Deleted API key from provider', { providerId, keyId })
    return provider
  }

  private changeKeys(providerId: string, change: (keys: ApiKeyEntry[]) => ApiKeyEntry[]): Provider {
    const provider = this.database.withWriteTx((tx) => {
      const keys = readKeys(tx, providerId)
      const apiKeys = change(keys)
      if (apiKeys !== keys) writeTx(tx, providerId, { apiKeys })
      return readProvider(tx, providerId)
    })
    announce('projection', [providerId])
    return provider
  }
}

export const providerService = new ProviderService()
registerDataService('ProviderService', providerService)

// ---- rows -----------------------------------------------------------------------------------------------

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

function readRow(db: DbOrTx, providerId: string) {
  const row = queries(db).byId.get({ providerId })
  if (!row) throw DataApiErrorFactory.notFound('Provider', providerId)
  return row
}

const readProvider = (db: DbOrTx, providerId: string): Provider =>
  rowToRuntimeProvider(readRow(db, providerId))

function readKeys(db: DbOrTx, providerId: string): ApiKeyEntry[] {
  const row = queries(db).keys.get({ providerId })
  if (!row) throw DataApiErrorFactory.notFound('Provider', providerId)
  return row.apiKeys ?? []
}

/** Fields that are undefined stay. */
function writeTx(tx: Tx, providerId: string, values: Partial<ProviderRow>): void {
  const isGiven = Object.values(values).some((value) => value !== undefined)
  if (isGiven)
    tx.update(userProviderTable).set(values).where(eq(userProviderTable.providerId, providerId)).run()
}

function moveTx(tx: Tx, moves: readonly Move[]): void {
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
  const { apiFeatures, defaultChatEndpoint, serverTools, ...preset } =
    providerRegistryService.getProviderDisplayMetadata(providerId, presetProviderId)
  return {
    ...preset,
    id: providerId,
    presetProviderId: presetProviderId ?? undefined,
    name: row.name,
    logo: row.logoKey ?? undefined,
    logoSrc: logoFileId ? getLogoUrl(logoFileId) : undefined,
    serverTools: serverTools ?? [],
    endpointConfigs:
      providerRegistryService.mergeEndpointConfigs(row.endpointConfigs, providerId, presetProviderId) ??
      undefined,
    defaultChatEndpoint: row.defaultChatEndpoint ?? defaultChatEndpoint,
    apiKeys: (row.apiKeys ?? []).map(({ id, label, isEnabled }) => ({ id, label, isEnabled })),
    authType: row.authConfig?.type ?? 'api-key',
    apiFeatures: { ...buildApiFeaturesBaseline(apiFeatures), ...row.apiFeatures },
    settings: { ...DEFAULT_PROVIDER_SETTINGS, ...row.providerSettings },
    isEnabled: row.isEnabled,
  }
}

// ---- differences from the preset ------------------------------------------------------------------------

const buildApiFeaturesBaseline = (preset: Partial<ApiFeatures> | undefined): ApiFeatures => ({
  ...DEFAULT_API_FEATURES,
  ...preset,
})

function diffApiFeatures(
  features: Partial<ApiFeatures>,
  preset: Partial<ApiFeatures> | undefined,
): Partial<ApiFeatures> | null {
  const baseline: Record<string, boolean> = { ...buildApiFeaturesBaseline(preset) }
  const changed = Object.entries(features).filter(([name, value]) => value !== baseline[name])
  return changed.length ? Object.fromEntries(changed) : null
}

const unlessPreset = (value: EndpointType | undefined, ofPreset: EndpointType | undefined) =>
  value === undefined || value === ofPreset ? null : value

/** An endpoint that the preset lacks is kept even when nothing is set: the provider serves it. */
function projectEndpointConfigOverrides(
  configs: EndpointConfigs | undefined,
  providerId: string,
  presetProviderId: string | null,
  stored?: ProviderRow['endpointConfigs'],
): ProviderRow['endpointConfigs'] {
  const preset =
    providerRegistryService.getProviderPreset(providerId, ['endpointConfigs'], presetProviderId)
      .endpointConfigs ?? {}
  const overrides: NonNullable<ProviderRow['endpointConfigs']> = {}
  for (const type of Object.keys(configs ?? {}) as EndpointType[]) {
    const baseUrl = configs?.[type]?.baseUrl
    const ofPreset = preset[type]
    const adapterFamily = presetProviderId === null ? stored?.[type]?.adapterFamily : undefined
    const override = {
      ...(baseUrl && baseUrl !== ofPreset?.baseUrl && { baseUrl }),
      ...(adapterFamily && { adapterFamily }),
    }
    if (!ofPreset || Object.keys(override).length) overrides[type] = override
  }
  return Object.keys(overrides).length ? overrides : null
}

// ---- keys and other secrets -----------------------------------------------------------------------------

function takeTurn(providerId: string, enabled: readonly ApiKeyEntry[]): ApiKeyEntry {
  const cache = application.get('CacheService')
  const place = `provider.last_api_key.${providerId}`
  const last = cache.get<string>(place)
  // A key that was disabled or deleted since is not found, so the first follows.
  const next = enabled[(enabled.findIndex(({ id }) => id === last) + 1) % enabled.length]!
  cache.set(place, next.id)
  return next
}

function receipt(attribution: 'explicit' | 'matched', entry: ApiKeyEntry | undefined): CredentialReceipt {
  if (!entry) return { attribution: 'unknown' }
  const { id, label, key } = entry
  return { attribution, id, ...(label && { label }), masked: maskApiKey(key) }
}

const duplicate = (message: string) => DataApiErrorFactory.conflict(message, 'API key')

function requireKeyText(key: string | undefined): string {
  if (key) return key
  throw DataApiErrorFactory.validation({ key: ['API key cannot be empty'] })
}

function normalizeApiKeyEntries(
  entries: readonly ApiKeyInput[],
  stored: readonly ApiKeyEntry[],
): ApiKeyEntry[] {
  const keys = new Set<string>()
  const ids = new Set<string>()
  return entries.map(({ id, key: given, label, isEnabled }) => {
    const key = requireKeyText(keepStoredSecret(given?.trim(), stored.find((entry) => entry.id === id)?.key))
    if (keys.has(key)) throw duplicate('API key already exists')
    if (ids.has(id)) throw duplicate('API key id already exists')
    keys.add(key)
    ids.add(id)
    return { id, key, ...(label && { label }), isEnabled }
  })
}

/** A page that changes only the region of a cloud, say, leaves out its credentials; tokens it never sees at all. */
function restoreSecrets(given: AuthConfig, stored: AuthConfig | null): AuthConfig {
  if (given.type !== stored?.type) return given
  if (given.type === 'oauth' && stored.type === 'oauth' && given.clientId !== stored.clientId) return given
  const fields = new Map<string, unknown>(Object.entries(given))
  const kept = Object.entries(stored).filter(
    ([field]) => SECRET_FIELDS.includes(field) && fields.get(field) === undefined,
  )
  return { ...given, ...Object.fromEntries(kept) }
}
const SECRET_FIELDS = ['accessToken', 'refreshToken', 'accessKeyId', 'secretAccessKey', 'credentials']

const restoreHeaders = (given: Record<string, string>, stored: Record<string, string> | undefined) =>
  Object.fromEntries(
    Object.entries(given).map(([name, value]) => [name, keepStoredSecret(value, stored?.[name]) ?? value]),
  )

// ---- the managed provider -------------------------------------------------------------------------------

function assertManagedZentriAiProviderMutationAllowed(providerId: string, operation: string): void {
  if (providerId !== ZENTRIAI_PROVIDER_ID) return
  throw DataApiErrorFactory.invalidOperation(operation, 'the provider is managed by the application')
}

const OPEN_FIELDS = ['isEnabled', 'providerSettings']

function assertManagedZentriAiProviderPatchAllowed(providerId: string, patch: UpdateProviderDto): void {
  const closed = Object.keys(patch).filter((field) => !OPEN_FIELDS.includes(field))
  if (!closed.length) return
  assertManagedZentriAiProviderMutationAllowed(
    providerId,
    `change ${closed.join(', ')} of provider ${providerId}`,
  )
}

function announce(kind: 'membership' | 'projection', entityIds: string[]): void {
  notifyDataApiDataChange([
    { endpoint: '/providers', kind, entityIds },
    { endpoint: '/providers/:providerId', entityIds },
    ...entityIds.flatMap((providerId) => [
      { endpoint: '/providers/:providerId/api-keys' as const, params: { providerId } },
      { endpoint: '/providers/:providerId/auth-config' as const, params: { providerId } },
    ]),
  ])
}

const announceModels = () => notifyDataApiDataChange([{ endpoint: '/models' }])
