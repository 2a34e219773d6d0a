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

/** Until the test ends, time passes for the page only when `vi.advanceTimersByTime` lets it. */
export function stopClock(): void {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] })
  // Or else it would go on while Vitest waits for something, and on a busy machine that takes long.
  const asked = vi.spyOn(vi, 'isFakeTimers').mockReturnValue(false)
  onTestFinished(() => {
    asked.mockRestore()
    vi.useRealTimers()
  })
}

/** Draws something for a test as a window would: with the styles and the English texts. */
export function renderUi(ui: ReactNode) {
  return render(<div style={{ padding: 24 }}>{ui}</div>)
}
