import { AgentsMigrator } from './agents/migration/AgentsMigrator'
import { exportBundle } from './diagnostics/exportBundle'
import { FileMigrator } from './data/migration/files/FileMigrator'
import { MiniAppMigrator } from './data/migration/files/MiniAppMigrator'
import { PaintingMigrator } from './data/migration/files/PaintingMigrator'
import { AiUsageRecordMigrator } from './data/migration/messages/AiUsageRecordMigrator'
import { ChatMigrator } from './data/migration/messages/ChatMigrator'
import { PromptMigrator } from './data/migration/prompts/PromptMigrator'
import { AssistantMigrator } from './data/migration/providers/AssistantMigrator'
import { McpServerMigrator } from './data/migration/providers/McpServerMigrator'
import { ProviderModelMigrator } from './data/migration/providers/ProviderModelMigrator'
import { NoteMigrator } from './data/migration/settings/NoteMigrator'
import { PreferencesMigrator } from './data/migration/settings/PreferencesMigrator'
import { TranslateMigrator } from './data/migration/translate/TranslateMigrator'
import { BootConfigMigrator } from './services/migration/BootConfigMigrator'
import type { Migrator } from './data/migration/types'
import { KnowledgeMigrator } from './knowledge/migration/KnowledgeMigrator'
import { KnowledgeVectorMigrator } from './knowledge/migration/KnowledgeVectorMigrator'

/** In this order, since each needs some of those before it. A subject's migrator comes here once it is built. */
export const migrators: readonly (new () => Migrator)[] = [
  MiniAppMigrator,
  McpServerMigrator,
  ProviderModelMigrator,
  PreferencesMigrator,
  AssistantMigrator,
  FileMigrator,
  AgentsMigrator,
  KnowledgeMigrator,
  KnowledgeVectorMigrator,
  ChatMigrator,
  AiUsageRecordMigrator,
  NoteMigrator,
  TranslateMigrator,
  PaintingMigrator,
  PromptMigrator,
  BootConfigMigrator,
]

/** The window that takes over old data offers it when that fails. */
export async function saveDiagnostics(): Promise<string | undefined> {
  const result = await exportBundle({ includeLogs: true, includeTraces: false, range: 'day' })
  return result.status === 'saved' ? result.filePath : undefined
}
