import { DefaultPreferences, DefaultScope, type Preferences } from '@shared/data/preference'

import { application } from '../../core/application'
import { ownLanguages } from '../db/seeds/lists'

const CHOICES = [
  'feature.translate.page.source_language',
  'feature.translate.page.target_language',
  'feature.translate.page.bidirectional_pair',
  'feature.translate.mini_window.target_lang',
  'feature.translate.action.preferred_lang',
  'feature.translate.action.alter_lang',
] as const

/** Where a language was chosen that is gone, the choice is again what it was at first. */
export async function leaveLanguage(langCode: string): Promise<void> {
  const preferences = application.get('PreferenceService')
  const affected = CHOICES.filter((key) => [preferences.get(key)].flat().includes(langCode))
  const first: Partial<Preferences> = { ...DefaultPreferences[DefaultScope], ...ownLanguages() }
  await preferences.setMultiple(Object.fromEntries(affected.map((key) => [key, first[key]])))
}
