import type { EndpointType } from '@shared/data/model'
import type {
  ApiFeatures,
  ApiKeyEntry,
  AuthConfig,
  EndpointConfigs,
  ProviderSettings,
} from '@shared/data/provider/provider'
import { sqliteTable, text } from 'drizzle-orm/sqlite-core'

import {
  bool,
  createUpdateTimestamps,
  json,
  jsonWithSealed,
  orderKeyColumns,
  orderKeyIndex,
  sealedJson,
} from '../columns'
import { holdsSecretAddress } from '../mixedValues'
import { fileRefColumns, singleFileRefIndexes } from './fileEntry'

export const userProviderTable = sqliteTable(
  'user_provider',
  {
    providerId: text().primaryKey(),
    /** Null for a provider of the user's own making. */
    presetProviderId: text(),
    name: text().notNull(),
    logoKey: text(),
    /** Only what differs from the preset, by endpoint type. An address may hold a key. */
    endpointConfigs: sealedJson<EndpointConfigs | null>(
      'user_provider.endpoint_configs',
      null,
      holdsSecretAddress,
    ),
    defaultChatEndpoint: text().$type<EndpointType>(),
    apiKeys: sealedJson<ApiKeyEntry[]>('user_provider.api_keys', []).$defaultFn(() => []),
    authConfig: sealedJson<AuthConfig | null>('user_provider.auth_config', null),
    apiFeatures: json<Partial<ApiFeatures>>(),
    providerSettings: jsonWithSealed<ProviderSettings>('user_provider.provider_settings', ['extraHeaders']),
    isEnabled: bool().notNull().default(false),
    ...orderKeyColumns,
    ...createUpdateTimestamps,
  },
  (t) => [orderKeyIndex('user_provider')(t)],
)

export const providerLogoFileRefTable = sqliteTable(
  'provider_logo_file_ref',
  {
    ...fileRefColumns<'logo'>(),
    sourceId: text()
      .notNull()
      .references(() => userProviderTable.providerId, { onDelete: 'cascade' }),
  },
  (t) => singleFileRefIndexes('provider_logo_file_ref', t),
)
