// Stands in for the main process, which the gallery doesn't have.
import '@renderer/services/testing'
import '@renderer/styles/index.css'
import '@renderer/services/emojiFont'

import i18next from 'i18next'
import { StrictMode } from 'react'
import { createRoot } from 'react-dom/client'
import { initReactI18next } from 'react-i18next'

import texts from '@renderer/i18n/locales/en-US.json'

import { Gallery } from './Gallery'

await i18next.use(initReactI18next).init({
  lng: 'en-US',
  resources: { 'en-US': { translation: texts } },
  interpolation: { escapeValue: false },
})

createRoot(document.getElementById('root')!).render(
  <StrictMode>
    <Gallery />
  </StrictMode>,
)
