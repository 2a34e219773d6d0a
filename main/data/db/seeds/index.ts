import { DefaultAssistantSeeder, ZentriAssistantSeeder } from './assistants'
import { DataFolderFollower } from './dataFolder'
import { MiniAppSeeder, PreferenceSeeder, TranslateLanguageSeeder } from './lists'
import { LocalModelSeeder, ProviderPresetSeeder, QuorDefaultModelSeeder } from './providers'
import { AddressSealer } from './secrets'
import type { Seeder } from './SeedRunner'

/**
 * Every seeder, in the order in which they run: one that points at the rows of another comes after it.
 */
export const seeders: readonly Seeder[] = [
  new DataFolderFollower(),
  new AddressSealer(),
  new QuorDefaultModelSeeder(),
  new ProviderPresetSeeder(),
  new LocalModelSeeder(),
  // After the seeder that chooses the default models.
  new PreferenceSeeder(),
  new TranslateLanguageSeeder(),
  new MiniAppSeeder(),
  new ZentriAssistantSeeder(),
  new DefaultAssistantSeeder(),
]
