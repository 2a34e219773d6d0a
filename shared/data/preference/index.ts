import type { BootConfigKey, BootConfigSchema } from '../bootConfig'
import type { PreferenceSchemas } from './preferenceSchemas'

export { DefaultPreferences, type PreferenceSchemas } from './preferenceSchemas'
export * from './preferenceTypes'

/** The only scope of preferences so far; the table has room for more. */
export const DefaultScope = 'default'

/** Prefix of settings from the boot configuration, which is read before the database opens. */
export const BOOT_CONFIG_PREFIX = 'BootConfig.'

type StoredPreferences = PreferenceSchemas[typeof DefaultScope]
type PublicBootConfigKey = Exclude<BootConfigKey, `temp.${string}`>

export type StoredPreferenceKey = keyof StoredPreferences

/** Every setting by its key. */
export type Preferences = StoredPreferences & {
  [Key in PublicBootConfigKey as `${typeof BOOT_CONFIG_PREFIX}${Key}`]: BootConfigSchema[Key]
}
export type PreferenceKey = keyof Preferences

/** Preferences with keys and passwords: encrypted in the database, and masked in logs and stored errors. */
export const SECRET_PREFERENCE_KEYS: ReadonlySet<string> = new Set<StoredPreferenceKey>([
  'app.proxy.url',
  'chat.web_search.provider_overrides',
  'data.backup.nutstore.token',
  'data.backup.s3.access_key_id',
  'data.backup.s3.secret_access_key',
  'data.backup.webdav.pass',
  'data.integration.joplin.token',
  'data.integration.notion.api_key',
  'data.integration.siyuan.token',
  'data.integration.yuque.token',
  'feature.api_gateway.api_key',
  'feature.binary.install_settings',
  'feature.code_cli.tools',
  'feature.file_processing.overrides',
  'feature.mcp.unsaved_edits',
])

/** Addresses of services. They may contain a key, and are encrypted then. */
const ADDRESS_KEYS: readonly StoredPreferenceKey[] = [
  'data.backup.s3.endpoint',
  'data.backup.webdav.host',
  'data.integration.joplin.url',
  'data.integration.siyuan.api_url',
  'feature.local_models.hub_url',
]

/** Preferences that are only sent to pages that show them. */
export const PRIVATE_PREFERENCE_KEYS: ReadonlySet<string> = new Set([
  ...SECRET_PREFERENCE_KEYS,
  ...ADDRESS_KEYS,
])
