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
import { fileRefColumns, singleFileRefIndexes } from './fileEntry'

export type StoredApiKey = { id: string; key: string; label?: string; isEnabled: boolean }

export type StoredProviderSettings = { extraHeaders?: Record<string, string>; [setting: string]: unknown }

export const userProviderTable = sqliteTable(
  'user_provider',
  {
    providerId: text().primaryKey(),
    /** Null for a provider of the user's own making. */
    presetProviderId: text(),
    name: text().notNull(),
    logoKey: text(),
    /** Only what differs from the preset, by endpoint type. */
    endpointConfigs: json<Record<string, { baseUrl?: string; adapterFamily?: string }>>(),
    defaultChatEndpoint: text(),
    apiKeys: sealedJson<StoredApiKey[]>('user_provider.api_keys', []).$defaultFn(() => []),
    authConfig: sealedJson<{ type: string; [field: string]: unknown } | null>(
      'user_provider.auth_config',
      null,
    ),
    apiFeatures: json<Record<string, boolean>>(),
    providerSettings: jsonWithSealed<StoredProviderSettings>('user_provider.provider_settings', [
      'extraHeaders',
    ]),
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
