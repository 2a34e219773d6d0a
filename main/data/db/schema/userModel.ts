import type {
  EndpointType,
  Modality,
  ModelCapability,
  ModelPricing,
  ParameterSupport,
  RuntimeReasoning,
  UniqueModelId,
} from '@shared/data/model'
import { sql } from 'drizzle-orm'
import { check, index, integer, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core'

import { bool, createUpdateTimestamps, json, orderKeyColumns, scopedOrderKeyIndex } from '../columns'
import { userProviderTable } from './userProvider'

/** A model with a preset stores only what differs from it; null follows the preset. */
export const userModelTable = sqliteTable(
  'user_model',
  {
    /** "<provider id>::<model id>" */
    id: text().$type<UniqueModelId>().primaryKey(),
    providerId: text()
      .notNull()
      .references(() => userProviderTable.providerId, { onDelete: 'cascade' }),
    modelId: text().notNull(),
    presetModelId: text(),
    name: text(),
    description: text(),
    group: text(),
    capabilities: json<ModelCapability[]>(),
    inputModalities: json<Modality[]>(),
    outputModalities: json<Modality[]>(),
    endpointTypes: json<EndpointType[]>(),
    contextWindow: integer(),
    maxInputTokens: integer(),
    maxOutputTokens: integer(),
    supportsStreaming: bool(),
    reasoning: json<RuntimeReasoning>(),
    parameters: json<ParameterSupport>(),
    pricing: json<ModelPricing>(),
    isEnabled: bool().notNull().default(true),
    isHidden: bool().notNull().default(false),
    isDeprecated: bool().notNull().default(false),
    ...orderKeyColumns,
    notes: text(),
    ...createUpdateTimestamps,
  },
  (t) => [
    uniqueIndex('user_model_provider_model_unique').on(t.providerId, t.modelId),
    index('user_model_preset_idx').on(t.presetModelId),
    index('user_model_provider_enabled_idx').on(t.providerId, t.isEnabled),
    scopedOrderKeyIndex('user_model', 'providerId')(t),
    check(
      'user_model_custom_config_check',
      sql`preset_model_id IS NOT NULL OR (name IS NOT NULL AND capabilities IS NOT NULL AND supports_streaming IS NOT NULL)`,
    ),
  ],
)
