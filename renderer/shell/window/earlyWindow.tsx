import { matchLanguage } from '@shared/data/preference/languages'
import i18next from 'i18next'
import { type ComponentType, StrictMode } from 'react'
import { createRoot } from 'react-dom/client'
import { initReactI18next } from 'react-i18next'

import { setDateLocale } from '@renderer/i18n/dateLocale'
import '@renderer/services/emojiFont'

/**
 * Windows that open before anybody knows the user's settings: they speak the language of the system, with texts of
 * their own by file name, and take its colours.
 */
export async function startEarlyWindow(App: ComponentType, packs: Record<string, object>): Promise<void> {
  const systemIsDark = matchMedia('(prefers-color-scheme: dark)')
  const followSystemTheme = () => document.documentElement.classList.toggle('dark', systemIsDark.matches)
  followSystemTheme()
  systemIsDark.addEventListener('change', followSystemTheme)
  await initEarlyTexts(packs)
  createRoot(document.getElementById('root')!).render(
    <StrictMode>
      <App />
    </StrictMode>,
  )
}

export async function initEarlyTexts(packs: Record<string, object>): Promise<void> {
  const resources = Object.entries(packs).map(([file, translation]) => [
    file.replace(/^.*\/|\.json$/g, ''),
    { translation },
  ])
  await i18next.use(initReactI18next).init({
    lng: matchLanguage(navigator.language),
    fallbackLng: 'en-US',
    resources: Object.fromEntries(resources),
    interpolation: { escapeValue: false },
  })
  const language = i18next.resolvedLanguage ?? 'en-US'
  document.documentElement.lang = language
  setDateLocale(language)
}
