import { tagStoredFileRef } from '@shared/data/file'
import {
  DefaultPreferences,
  parsePersistedLangCode,
  type PreferenceSchemas,
  ThemeMode,
} from '@shared/data/preference'
import { isRecord } from '@shared/utils/isRecord'
import { parseJSONOrText } from '@shared/utils/parseJson'
import { count } from 'drizzle-orm'

import { application } from '../../../core/application'
import { writePreference } from '../../db/preferences'
import { preferenceTable } from '../../db/schema'
import { ModelService } from '../../model/ModelService'
import { readText } from '../legacyValues'
import { legacyChatModelToUniqueId, legacyModelToUniqueId } from '../messages/legacyModel'
import { storeEntityPicture } from '../pictures'
import type { MigrationSources } from '../sources/types'
import { isPictureText } from '../storeFile'
import type { MigrationContext, Migrator } from '../types'
import { mergeFileProcessingOverrides } from './fileProcessing'
import {
  DEXIE_SETTINGS_MAPPINGS,
  ELECTRON_STORE_MAPPINGS,
  LOCALSTORAGE_MAPPINGS,
  REDUX_STORE_MAPPINGS,
} from './PreferencesMappings'
import { copySimpleSettings } from './SettingMapping'
import { transformShortcuts } from './shortcuts'
import {
  flattenCompressionConfig,
  migrateWebSearchProviders,
  normalizeWebSearchDefaultProvider,
} from './webSearch'

export type Settings = Partial<PreferenceSchemas['default']>

const AVATAR_PREFERENCE_KEY = 'app.user.avatar'
const MAPPINGS = {
  electronStore: ELECTRON_STORE_MAPPINGS,
  localStorage: LOCALSTORAGE_MAPPINGS,
  dexieSettings: DEXIE_SETTINGS_MAPPINGS,
  reduxState: REDUX_STORE_MAPPINGS,
}

/**
 * Settings. Whatever can't be read isn't written, so that it keeps its default. Runs after the models, since several
 * settings name one.
 */
export class PreferencesMigrator implements Migrator {
  readonly id = 'preferences'
  private settings = new Map<string, unknown>()
  private unknownShortcuts: string[] = []

  prepare({ old, database }: MigrationContext): number {
    const { settings: shortcuts, unknown } = transformShortcuts(old.find('shortcuts'))
    this.unknownShortcuts = unknown
    const models = new ModelService(database)
    const isThere = (id: string | null) => Boolean(id && models.existsByIdTx(database.getDb(), id))
    const complex: Settings = {
      ...readAppearance(old),
      ...normalizeWebSearchDefaultProvider(old.find('webSearch')),
      ...flattenCompressionConfig(old.find('webSearchCompression')),
      ...migrateWebSearchProviders(old.find('webSearchProviders')),
      ...mergeFileProcessingOverrides(old.find('documentServices'), old.find('ocrServices')),
      ...transformLlmModelIds(old, isThere),
      ...readTranslateLanguages(old),
      ...readOpenClaw(old.find('openClaw'), isThere),
      ...shortcuts,
    }
    this.settings = new Map([
      ...copySimpleSettings(old, MAPPINGS, DefaultPreferences.default),
      ...Object.entries(complex),
    ])
    return this.settings.size
  }

  async execute(context: MigrationContext): Promise<void> {
    for (const name of this.unknownShortcuts) context.warn('unknown_shortcut', name)
    const avatar = this.settings.get(AVATAR_PREFERENCE_KEY)
    if (typeof avatar === 'string' && isPictureText(avatar)) {
      const store = { database: context.database, filesFolder: application.getPath('feature.files.data') }
      const fileId = await storeEntityPicture(avatar, store, { name: 'avatar', cleanupPolicy: 'manual' })
      this.settings.set(AVATAR_PREFERENCE_KEY, fileId ? tagStoredFileRef(fileId) : '')
    }
    context.database.withWriteTx((tx) => {
      for (const [key, value] of this.settings) writePreference(tx, key, value)
    })
  }

  validate({ database }: MigrationContext): number {
    return database.getDb().select({ count: count() }).from(preferenceTable).get()!.count
  }
}

function readAppearance(old: MigrationSources): Settings {
  const [language, theme, zoom, avatar, notesFolder] = [
    old.find('language'),
    old.find('theme'),
    old.find('zoom'),
    old.find('avatar'),
    old.find('notesFolder'),
  ]
  return {
    ...(language !== undefined && { 'app.language': language as Settings['app.language'] }),
    ...(theme !== undefined && {
      'ui.theme_mode': theme === 'auto' ? ThemeMode.system : (theme as ThemeMode),
    }),
    ...(zoom !== undefined && { 'app.zoom_factor': zoom as number }),
    ...(avatar !== undefined && { [AVATAR_PREFERENCE_KEY]: avatar as string }),
    ...(notesFolder !== undefined && { 'feature.notes.path': notesFolder as string }),
  }
}

/** A model that wasn't taken over can't answer, so the default counts. */
function transformLlmModelIds(old: MigrationSources, isThere: (id: string | null) => boolean): Settings {
  const words = {
    'chat.default_model_id': 'defaultModel',
    'topic.naming.model_id': 'topicNamingModel',
    'feature.quick_assistant.model_id': 'quickModel',
    'feature.translate.model_id': 'translateModel',
  } as const
  const ids = Object.entries(words).map(
    ([key, word]) => [key, legacyChatModelToUniqueId(old.find(word))] as const,
  )
  return Object.fromEntries(ids.filter(([, id]) => isThere(id)))
}

function readOpenClaw(settings: unknown, isThere: (id: string | null) => boolean): Settings {
  const { gatewayPort, selectedModelUniqId } = isRecord(settings) ? settings : {}
  const model = legacyModelToUniqueId(parseJSONOrText(readText(selectedModelUniqId) ?? ''))
  return {
    ...(Number.isInteger(gatewayPort) &&
      (gatewayPort as number) > 0 && { 'feature.openclaw.gateway_port': gatewayPort as number }),
    ...(isThere(model) && { 'feature.openclaw.selected_model_id': model }),
  }
}

/** Of these settings only the kind of thing is known: a language, or two of them, under a name that says which. */
function readTranslateLanguages({ dexieSettings }: MigrationSources): Settings {
  const settings: Settings = {}
  for (const name of dexieSettings.keys()) {
    if (!/translate/i.test(name)) continue
    const value = dexieSettings.get(name)
    const [first, second] = (Array.isArray(value) ? value : [value]).map(readLangCode)
    if (/pair/i.test(name) && first && second) {
      settings['feature.translate.page.bidirectional_pair'] = [first, second]
      settings['feature.translate.action.preferred_lang'] = first
      settings['feature.translate.action.alter_lang'] = second
    } else if (/target/i.test(name) && first) {
      settings['feature.translate.page.target_language'] = first
      settings['feature.translate.mini_window.target_lang'] = first
    } else if (/source/i.test(name) && (first || value === 'auto')) {
      settings['feature.translate.page.source_language'] = first ?? 'auto'
    }
  }
  return settings
}

function readLangCode(code: unknown): ReturnType<typeof parsePersistedLangCode> | undefined {
  try {
    return parsePersistedLangCode(readText(code)?.toLowerCase())
  } catch {
    return undefined // No code of a language.
  }
}
