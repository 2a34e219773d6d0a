import { DefaultPreferences, DefaultScope, type LangCode, type Preferences } from '@shared/data/preference'
import { type MiniAppPreset, PRESETS_MINI_APPS } from '@shared/data/presets/miniApps'
import { BUILTIN_LANGUAGE } from '@shared/data/translate'
import { and, eq, isNotNull } from 'drizzle-orm'

import { getAppLanguage, getOwnLocale } from '../../../core/i18n'
import type { Tx } from '../connection'
import { generateOrderKeySequenceBetween } from '../orderKeys'
import { insertMissingPreference, readPreferences } from '../preferences'
import { miniAppTable, translateLanguageTable } from '../schema'
import { digestOf } from './digest'
import type { Seeder } from './SeedRunner'

export class PreferenceSeeder implements Seeder {
  readonly name = 'preference'
  readonly description = 'Insert default preference values'
  readonly version = digestOf(DefaultPreferences)

  run: Seeder['run'] = (db) =>
    db.transaction((tx) => {
      const stored = readPreferences(tx)
      for (const [key, value] of Object.entries({ ...DefaultPreferences[DefaultScope], ...ownLanguages() })) {
        if (!stored.has(key)) insertMissingPreference(tx, key, value)
      }
    })
}

/** People have foreign texts translated into their own language, and their own ones into English. */
export function ownLanguages(): Partial<Preferences> {
  const own = findOwnLanguage()
  if (own === 'en-us') return {}
  return {
    'feature.translate.action.preferred_lang': own,
    'feature.translate.action.alter_lang': 'en-us',
    'feature.translate.mini_window.target_lang': own,
    'feature.translate.page.target_language': own,
    'feature.translate.page.bidirectional_pair': [own, 'en-us'],
  }
}

function findOwnLanguage(): LangCode {
  const shown = getAppLanguage().toLowerCase()
  const [language] = getOwnLocale().split('-')
  const codes = [shown, ...Object.values(BUILTIN_LANGUAGE).map(({ langCode }) => langCode)]
  return codes.find((code) => code.startsWith(`${language}-`)) ?? shown
}

export class TranslateLanguageSeeder implements Seeder {
  readonly name = 'translateLanguage'
  readonly description = 'Insert builtin translation languages'
  readonly version = digestOf(BUILTIN_LANGUAGE)

  run: Seeder['run'] = (db) =>
    void db.insert(translateLanguageTable).values(Object.values(BUILTIN_LANGUAGE)).onConflictDoNothing().run()
}

/** Refreshes what is shipped; where the user put an app, and whether it is hidden, is left alone. */
export class MiniAppSeeder implements Seeder {
  readonly name = 'miniApp'
  readonly description = 'Insert/refresh preset miniapp rows from PRESETS_MINI_APPS'
  readonly version: string

  constructor(private readonly presets: readonly MiniAppPreset[] = PRESETS_MINI_APPS) {
    this.version = digestOf(presets)
  }

  run: Seeder['run'] = (db) =>
    db.transaction((tx) => {
      const orderKeys = placeMissing(tx, this.presets)
      const missing = this.presets.filter(({ id }) => orderKeys.has(id))
      if (missing.length > 0) {
        const rows = missing.map((preset) => ({
          ...shippedOf(preset),
          appId: preset.id,
          presetMiniAppId: preset.id,
          orderKey: orderKeys.get(preset.id)!,
        }))
        tx.insert(miniAppTable).values(rows).run()
      }
      for (const preset of this.presets) {
        if (orderKeys.has(preset.id)) continue
        // An app of the user's own may have the same id.
        const isPreset = and(eq(miniAppTable.appId, preset.id), isNotNull(miniAppTable.presetMiniAppId))
        tx.update(miniAppTable).set(shippedOf(preset)).where(isPreset).run()
      }
    })
}

export const shippedOf = ({ name, url, bordered = true, ...preset }: MiniAppPreset) => ({
  name,
  url,
  bordered,
  logoKey: preset.logo ?? null,
  background: preset.background ?? null,
  supportedRegions: preset.supportedRegions ?? null,
  nameKey: preset.nameKey ?? null,
})

/** Our own new apps go before all that are shown, the others after them. */
function placeMissing(tx: Tx, presets: readonly MiniAppPreset[]): Map<string, string> {
  const rows = tx.select().from(miniAppTable).orderBy(miniAppTable.orderKey).all()
  const existing = new Set(rows.map((row) => row.appId))
  const shown = rows.filter((row) => row.status !== 'disabled')
  const missing = presets.filter((preset) => !existing.has(preset.id))
  const place = (apps: readonly MiniAppPreset[], lower?: string, upper?: string) => {
    const keys = generateOrderKeySequenceBetween(lower, upper, apps.length)
    return apps.map((app, index) => [app.id, keys[index]!] as const)
  }
  if (shown.length === 0) return new Map(place(missing))
  return new Map([
    ...place(
      missing.filter((preset) => preset.isOwn),
      undefined,
      shown[0]!.orderKey,
    ),
    ...place(
      missing.filter((preset) => !preset.isOwn),
      shown.at(-1)!.orderKey,
    ),
  ])
}
