import { LOCAL_EMBEDDING_MODEL_ID } from '@shared/data/localModel'
import { LOCAL_EMBEDDING_PROVIDER_ID } from '@shared/data/provider'
import { createUniqueModelId } from '@shared/data/model'
import {
  QUOR_API_BASE_URL,
  QUOR_DEFAULT_UNIQUE_MODEL_ID,
  QUOR_MODELS,
  QUOR_PROVIDER_ID,
  QUOR_PROVIDER_NAME,
  type QuorModel,
} from '@shared/data/presets/quor'
import type { StoredPreferenceKey } from '@shared/data/preference'
import { eq } from 'drizzle-orm'

import { loggerService } from '../../../core/logger'
import type { NewModelRow } from '../../model/modelRows'
import { providerRegistryService } from '../../provider/ProviderRegistryService'
import { type NewProviderRow, providerService } from '../../provider/ProviderService'
import type { Tx } from '../connection'
import { insertManyWithOrderKey } from '../orderKeys'
import { insertMissingPreference } from '../preferences'
import { userModelTable } from '../schema'
import { digestOf } from './digest'
import type { Seeder } from './SeedRunner'

const logger = loggerService.withContext('ProviderSeeders')

// ---- the service that every profile starts with -------------------------------------------------------

/** The service goes before what the user sets up, so these become the defaults of a fresh profile. */
const DEFAULT_MODELS: Partial<Record<StoredPreferenceKey, string>> = QUOR_API_BASE_URL
  ? {
      'chat.default_model_id': QUOR_DEFAULT_UNIQUE_MODEL_ID,
      'feature.quick_assistant.model_id': QUOR_DEFAULT_UNIQUE_MODEL_ID,
      'feature.translate.model_id': QUOR_DEFAULT_UNIQUE_MODEL_ID,
    }
  : // Nobody could talk to a model without an address.
    {}

export function createQuorProviderRow(): NewProviderRow {
  const endpoint = QUOR_API_BASE_URL ? { baseUrl: QUOR_API_BASE_URL } : {}
  return {
    providerId: QUOR_PROVIDER_ID,
    presetProviderId: QUOR_PROVIDER_ID,
    name: QUOR_PROVIDER_NAME,
    endpointConfigs: {
      'openai-responses': endpoint,
      'openai-chat-completions': endpoint,
      'openai-image-generation': endpoint,
      'anthropic-messages': endpoint,
    },
    defaultChatEndpoint: 'openai-responses',
    isEnabled: true,
  }
}

export const createQuorModelRows = (): NewModelRow[] =>
  QUOR_MODELS.map(({ id, ...model }: QuorModel) => ({
    ...model,
    id: createUniqueModelId(QUOR_PROVIDER_ID, id),
    providerId: QUOR_PROVIDER_ID,
    modelId: id,
    presetModelId: id,
    supportsStreaming: true,
  }))

export class QuorDefaultModelSeeder implements Seeder {
  readonly name = 'quorDefaultModel'
  readonly description = 'Ensure the QuorAI provider, curated models, and fresh-profile defaults'
  readonly version = digestOf([createQuorProviderRow(), createQuorModelRows(), DEFAULT_MODELS])

  run: Seeder['run'] = (db) =>
    db.transaction((tx) => {
      providerService.batchUpsertTx(tx, [createQuorProviderRow()])
      const count = insertMissingModelsTx(tx, QUOR_PROVIDER_ID, createQuorModelRows(), 'first')
      if (count > 0) logger.info('Seeding missing QuorAI models', { count })
      for (const [key, value] of Object.entries(DEFAULT_MODELS)) insertMissingPreference(tx, key, value)
    })
}

// ---- all other providers ------------------------------------------------------------------------------

/** Switched off: there to be set up. */
export class ProviderPresetSeeder implements Seeder {
  readonly name = 'providerPresets'
  readonly description = 'Insert the providers that the application knows'

  /** The presets can't be read before the application has its paths. */
  get version(): string {
    return digestOf(createPresetRows())
  }

  run: Seeder['run'] = (db) =>
    db.transaction((tx) => void providerService.batchUpsertTx(tx, createPresetRows()))
}

const createPresetRows = (): NewProviderRow[] =>
  providerRegistryService
    .getLoader()
    .loadProviders()
    // It needs nothing to be set up, and comes with its model.
    .filter(({ id }) => id !== LOCAL_EMBEDDING_PROVIDER_ID)
    .map(({ id, name }) => ({ providerId: id, presetProviderId: id, name, isEnabled: false }))

// ---- the embedding model of this machine --------------------------------------------------------------

export const createLocalEmbeddingProviderRow = (): NewProviderRow => ({
  providerId: LOCAL_EMBEDDING_PROVIDER_ID,
  presetProviderId: LOCAL_EMBEDDING_PROVIDER_ID,
  name: 'Local Embedding',
  endpointConfigs: {},
  isEnabled: true,
})

export const createLocalEmbeddingModelRow = (): NewModelRow => ({
  id: createUniqueModelId(LOCAL_EMBEDDING_PROVIDER_ID, LOCAL_EMBEDDING_MODEL_ID),
  providerId: LOCAL_EMBEDDING_PROVIDER_ID,
  modelId: LOCAL_EMBEDDING_MODEL_ID,
  name: 'Qwen3 Embedding 0.6B',
  group: 'Qwen3',
  capabilities: ['embedding'],
  supportsStreaming: false,
})

export class LocalModelSeeder implements Seeder {
  readonly name = 'localModel'
  readonly description = 'Ensure built-in local model provider and catalog entries'
  readonly version = digestOf([createLocalEmbeddingProviderRow(), createLocalEmbeddingModelRow()])

  run: Seeder['run'] = (db) =>
    db.transaction((tx) => {
      const { id, providerId, name } = createLocalEmbeddingModelRow()
      providerService.batchUpsertTx(tx, [createLocalEmbeddingProviderRow()])
      tx.update(userModelTable).set({ name }).where(eq(userModelTable.id, id)).run()
      insertMissingModelsTx(tx, providerId, [createLocalEmbeddingModelRow()], 'last')
    })
}

/** Among the models that the provider has already; those stay as they are. */
function insertMissingModelsTx(
  tx: Tx,
  providerId: string,
  rows: NewModelRow[],
  position: 'first' | 'last',
): number {
  const scope = eq(userModelTable.providerId, providerId)
  const existing = tx.select({ id: userModelTable.id }).from(userModelTable).where(scope).all()
  const missing = rows.filter((row) => !existing.some(({ id }) => id === row.id))
  return insertManyWithOrderKey(tx, userModelTable, missing, { position, scope }).length
}
