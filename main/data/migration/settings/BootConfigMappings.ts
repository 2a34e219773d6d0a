/**
 * Where the previous generation kept each setting that is copied as it is.
 *
 * Generated from classification.json. To change it, change that file and run from the repository root:
 * node tools/data-classify/scripts/generate-migration.ts && npm run format
 * === AUTO-GENERATED CONTENT START ===
 */

import type { SettingMapping } from './SettingMapping'

export const BOOT_CONFIG_ELECTRON_STORE_MAPPINGS: readonly SettingMapping[] = []

export const BOOT_CONFIG_REDUX_STORE_MAPPINGS: Readonly<Record<string, readonly SettingMapping[]>> = {}

export const BOOT_CONFIG_DEXIE_SETTINGS_MAPPINGS: readonly SettingMapping[] = []

export const BOOT_CONFIG_LOCALSTORAGE_MAPPINGS: readonly SettingMapping[] = []

// === AUTO-GENERATED CONTENT END ===
