import '@renderer/styles/index.css'

import i18next from 'i18next'
import type { ReactNode } from 'react'
import { initReactI18next } from 'react-i18next'
import { onTestFinished, vi } from 'vitest'
import { render } from 'vitest-browser-react'

import texts from '@renderer/i18n/locales/en-US.json'

await i18next.use(initReactI18next).init({
  lng: 'en-US',
  resources: { 'en-US': { translation: texts } },
  interpolation: { escapeValue: false },
})

/** Fakes the timers of a test: time passes for the page only when `vi.advanceTimersByTime` lets it. */
export function stopClock(): void {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] })
  // Vitest advances fake timers while it waits for something, which takes long on a busy machine. So it mustn't know.
  const asked = vi.spyOn(vi, 'isFakeTimers').mockReturnValue(false)
  onTestFinished(() => {
    asked.mockRestore()
    vi.useRealTimers()
  })
}

/** Renders a component for a test as a window would: with the styles and the English texts. */
export function renderUi(ui: ReactNode) {
  return render(<div style={{ padding: 24 }}>{ui}</div>)
}
