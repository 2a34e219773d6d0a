import { DataApiErrorFactory } from '@shared/data/api/errors'
import type { Anchor, Move } from '@shared/data/api/order'
import {
  type ApiKeyEntry,
  type ApiKeyInput,
  type AuthConfig,
  type CreateProviderDto,
  type CredentialReceipt,
  keepStoredSecret,
  type Provider,
  type UpdateProviderDto,
  ZENTRIAI_PROVIDER_ID,
} from '@shared/data/provider'
import { eq } from 'drizzle-orm'
import { v4 } from 'uuid'

import { loggerService } from '../../core/logger'
import { notifyDataApiDataChange } from '../api/dataChange'
import { withSqliteErrors } from '../db/constraints'
import { applicationDatabase, type DataSource } from '../db/dataSource'
import type { Tx } from '../db/DbService'
import { insertManyWithOrderKey, insertWithOrderKey } from '../db/orderKeys'
import { providerLogoFileRefTable, userModelTable, userProviderTable } from '../db/schema'
import { clearLogoFileTx, reconcileLogoSlotTx } from '../file/logoSlot'
import { announceLostModels, assertModelsNotInUseTx, readModelUsersTx } from '../model/modelUse'
import { pinService } from '../pin/PinService'
import { registerDataService } from '../registry'
import { diffApiFeatures, projectEndpointConfigOverrides, unlessPreset } from './presetDifferences'
import {
  moveProvidersTx,
  readKeys,
  readProvider,
  readProviders,
  readProviderRow,
  writeProviderTx,
} from './providerRows'
import {
  duplicateKey,
  normalizeApiKeyEntries,
  receiptOf,
  requireKeyText,
  restoreHeaders,
  restoreSecrets,
  takeKeyInTurn,
} from './providerSecrets'
import { providerRegistryService } from './ProviderRegistryService'

const logger = loggerService.withContext('DataApi:ProviderService')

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
    return readProviders(this.database.getDb(), enabled)
  }

  getByProviderId(providerId: string): Provider {
    return readProvider(this.database.getDb(), providerId)
  }

  /** With its secrets. */
  getAuthConfig(providerId: string): AuthConfig | null {
    return readProviderRow(this.database.getDb(), providerId).authConfig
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
          if (slot) writeProviderTx(tx, providerId, slot)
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
      const row = readProviderRow(tx, providerId)
      const { presetProviderId } = row
      const preset = providerRegistryService.getProviderDisplayMetadata(providerId, presetProviderId)
      const { name, logo, endpointConfigs, defaultChatEndpoint, apiFeatures, providerSettings } = patch
      if (patch.isEnabled && !row.isEnabled) {
        moveProvidersTx(tx, [{ id: providerId, anchor: { position: 'first' } }])
      }
      writeProviderTx(tx, providerId, {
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
    const row = readProviderRow(this.database.getDb(), providerId)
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
      const { presetProviderId } = readProviderRow(tx, providerId)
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
    this.database.withWriteTx((tx) => moveProvidersTx(tx, [{ id: providerId, anchor }]))
    logger.info('Moved provider', { providerId, anchor })
    announce('projection', [providerId])
  }

  reorder(moves: Move[]): void {
    for (const { id } of moves) assertManagedZentriAiProviderMutationAllowed(id, `move provider ${id}`)
    this.database.withWriteTx((tx) => moveProvidersTx(tx, moves))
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
      return { value: override, apiKeySelection: receiptOf('matched', entry) }
    }
    const enabled = keys.filter((entry) => entry.isEnabled)
    const entry = enabled.length > 1 ? takeKeyInTurn(providerId, enabled) : enabled[0]
    return { value: entry?.key ?? '', apiKeySelection: receiptOf('explicit', entry) }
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
        throw duplicateKey('API key already exists')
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
      if (apiKeys !== keys) writeProviderTx(tx, providerId, { apiKeys })
      return readProvider(tx, providerId)
    })
    announce('projection', [providerId])
    return provider
  }
}

export const providerService = new ProviderService()
registerDataService('ProviderService', providerService)

// ---- the managed provider -------------------------------------------------------------------------------

function assertManagedZentriAiProviderMutationAllowed(providerId: string, operation: string): void {
  if (providerId !== ZENTRIAI_PROVIDER_ID) return
  throw DataApiErrorFactory.invalidOperation(operation, 'the provider is managed by the application')
}

const OPEN_FIELDS = ['isEnabled', 'providerSettings', 'endpointConfigs', 'defaultChatEndpoint']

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
