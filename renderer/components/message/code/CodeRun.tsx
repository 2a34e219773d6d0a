import { ThemeMode } from '@shared/data/preference'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import { GuestFrame } from '@renderer/components/guest-frame'
import { useTheme } from '@renderer/hooks/useTheme'

/** What the page of a run is: it writes down whatever the code says, and how it fails. */
const makePage = (scheme: 'light' | 'dark') => `<!doctype html>
<meta name="color-scheme" content="${scheme}">
<style>
  body { margin: 0; padding: 12px 16px; font: 13px/1.6 ui-monospace, monospace }
  div { white-space: pre-wrap; overflow-wrap: anywhere }
  .error { color: light-dark(#c22, #f77) }
</style>
<body></body>
<script>
  const write = (kind) => (...values) => {
    const line = document.createElement('div')
    line.className = kind
    line.textContent = values.map((value) => {
      if (typeof value === 'string') return value
      if (value instanceof Error) return String(value)
      try { return JSON.stringify(value, null, 2) ?? String(value) } catch { return String(value) }
    }).join(' ')
    document.body.append(line)
  }
  for (const name of ['log', 'info', 'debug', 'warn']) console[name] = write('')
  console.error = write('error')
  addEventListener('error', (event) => write('error')(event.message))
  addEventListener('unhandledrejection', (event) => write('error')(event.reason))
</script>`

/** The end of an element could stand in a text of the code. */
const toScript = (code: string) =>
  `<script type="module">\n${code.replaceAll(/<\/(script)/gi, '<\\/$1')}\n</script>`

const MOST_HEIGHT = 320

/** Runs JavaScript apart from everything, without network, and shows what it says. */
export function CodeRun({ code, run }: { code: string; run: number }) {
  const { t } = useTranslation()
  const [height, setHeight] = useState(48)
  const scheme = useTheme().theme === ThemeMode.dark ? 'dark' : 'light'
  return (
    <div data-ui="chat.code-run" className="border-t" style={{ height: Math.min(height, MOST_HEIGHT) }}>
      <GuestFrame
        title={t('code_block.run_output')}
        html={`${makePage(scheme)}<!-- ${run} -->${toScript(code)}`}
        onHeight={setHeight}
      />
    </div>
  )
}

export const canRun = (language: string): boolean => /^(?:js|javascript|mjs)$/i.test(language)
