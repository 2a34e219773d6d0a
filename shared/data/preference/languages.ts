interface Language {
  flag: string
  /** Name of the language in the language itself. */
  name: string
}

/** In the order in which they are offered. */
const languages = {
  'zh-CN': { flag: '🇨🇳', name: '简体中文' },
  'zh-TW': { flag: '🇭🇰', name: '繁體中文' },
  'en-US': { flag: '🇺🇸', name: 'English' },
  'de-DE': { flag: '🇩🇪', name: 'Deutsch' },
  'ja-JP': { flag: '🇯🇵', name: '日本語' },
  'ru-RU': { flag: '🇷🇺', name: 'Русский' },
  'el-GR': { flag: '🇬🇷', name: 'Ελληνικά' },
  'es-ES': { flag: '🇪🇸', name: 'Español' },
  'fr-FR': { flag: '🇫🇷', name: 'Français' },
  'pt-PT': { flag: '🇵🇹', name: 'Português' },
  'ro-RO': { flag: '🇷🇴', name: 'Română' },
  'vi-VN': { flag: '🇻🇳', name: 'Tiếng Việt' },
} satisfies Record<string, Language>
export type AppLanguage = keyof typeof languages

/** The language of every text that has no translation. */
export const defaultLanguage: AppLanguage = 'en-US'

export const appLanguageOptions = Object.entries(languages).map(([value, { flag, name }]) => {
  return { value: value as AppLanguage, flag, label: name }
})

export const languageNativeNameMap = Object.fromEntries(
  appLanguageOptions.map(({ value, label }) => [value, label]),
) as Readonly<Record<AppLanguage, string>>

export const isAppLanguage = (text: string): text is AppLanguage => Object.hasOwn(languages, text)

/** The application language nearest to a system's locale: German for "de" and "de-AT". */
export function matchLanguage(locale: string): AppLanguage {
  const [language, ...more] = locale.replaceAll('_', '-').split('-')
  if (language === 'zh') return more.some((part) => /^(?:TW|HK|MO|Hant)$/i.test(part)) ? 'zh-TW' : 'zh-CN'
  const match = appLanguageOptions.find(({ value }) => value.split('-')[0] === language?.toLowerCase())
  return match?.value ?? defaultLanguage
}

/**
 * Locale for dates and numbers beside texts in this language: the system's own if it has the same language, since
 * English dates are "2 Jan 2027" in Leeds and "Jan 2, 2027" in Boston. Where English stands in for a missing
 * translation, dates follow the system's region too.
 */
export function matchRegion(language: AppLanguage, systemLocale: string): string {
  const locale = systemLocale.replaceAll('_', '-')
  try {
    const { region } = new Intl.Locale(locale)
    if (!region) return language
    const [own, system] = [language, locale].map((each) => new Intl.Locale(each).maximize())
    if (own!.language === system!.language && own!.script === system!.script) return locale
    return language === defaultLanguage ? `en-${region}` : language
  } catch {
    return language // An invalid locale, such as "C".
  }
}
