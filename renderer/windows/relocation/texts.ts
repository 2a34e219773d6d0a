import i18next from 'i18next'
import { initReactI18next } from 'react-i18next'

const packs = import.meta.glob<object>('./locales/*.json', { eager: true, import: 'default' })

/** This window opens before anybody knows the user's settings, so it speaks the language of the system. */
export async function initTexts(): Promise<void> {
  await i18next.use(initReactI18next).init({
    lng: navigator.language,
    fallbackLng: 'en-US',
    resources: Object.fromEntries(
      Object.entries(packs).map(([file, translation]) => [
        file.replace(/^.*\/|\.json$/g, ''),
        { translation },
      ]),
    ),
    interpolation: { escapeValue: false },
  })
  document.documentElement.lang = i18next.resolvedLanguage ?? 'en-US'
}
