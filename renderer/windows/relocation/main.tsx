import '@renderer/styles/index.css'

import { StrictMode } from 'react'
import { createRoot } from 'react-dom/client'

import { RelocationApp } from './RelocationApp'
import { initTexts } from './texts'

const systemIsDark = matchMedia('(prefers-color-scheme: dark)')

function followSystemTheme(): void {
  document.documentElement.classList.toggle('dark', systemIsDark.matches)
}

followSystemTheme()
systemIsDark.addEventListener('change', followSystemTheme)
await initTexts()

createRoot(document.getElementById('root')!).render(
  <StrictMode>
    <RelocationApp />
  </StrictMode>,
)
