import { ThemeMode } from '@shared/data/preference'
import { useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { GuestFrame } from '@renderer/components/guest-frame'
import { useTheme } from '@renderer/hooks/useTheme'

/** A longer value stands on lines of its own. */
const MOST_LINE = 80
/** Who prints a million lines reads the first. */
const MOST_LINES = 2000

/** What the page of a run is: it writes down whatever the code says, and how it fails. */
const makePage = (scheme: 'light' | 'dark', silence: string) => `<!doctype html>
<meta name="color-scheme" content="${scheme}">
<style>
  body { margin: 0; padding: 12px 16px; font: 13px/1.6 ui-monospace, monospace }
  div { white-space: pre-wrap; overflow-wrap: anywhere }
  .error { color: light-dark(#c22, #f77) }
  body:not(:has(:not(script)))::after { content: ${JSON.stringify(silence)}; opacity: 0.7 }
</style>
<body></body>
<script>
  // What JSON has no words for.
  const spell = (key, value) =>
    value instanceof Map ? { Map: [...value] }
    : value instanceof Set ? { Set: [...value] }
    : typeof value === 'bigint' || (typeof value === 'number' && !isFinite(value)) ? String(value)
    : value
  const show = (value) => {
    if (typeof value !== 'object' || value === null || value instanceof Error) return String(value)
    try {
      const line = JSON.stringify(value, spell)
      return line.length < ${MOST_LINE} ? line : JSON.stringify(value, spell, 2)
    } catch { return String(value) }
  }
  let lines = 0
  const write = (kind) => (...values) => {
    if (lines > ${MOST_LINES}) return
    const line = document.createElement('div')
    line.className = kind
    line.textContent = lines++ < ${MOST_LINES} ? values.map(show).join(' ') : '…'
    document.body.append(line)
  }
  for (const name of ['log', 'info', 'debug', 'warn', 'dir', 'table', 'group']) console[name] = write('')
  window.alert = write('') // A frame may show none.
  console.error = write('error')
  addEventListener('error', (event) => write('error')(event.message))
  addEventListener('unhandledrejection', (event) => write('error')(event.reason))
</script>`

/** The end of an element could stand in a text of the code. */
const toScript = (code: string) =>
  `<script type="module">\n${code.replaceAll(/<\/(script)/gi, '<\\/$1')}\n</script>`

const MOST_HEIGHT = 320
/** A page shows itself within a moment, unless its code holds it up. */
const LONGEST_SILENCE_MS = 10_000

/** Runs JavaScript apart from everything, without network, and shows what it says. */
export function CodeRun({ code, run }: { code: string; run: number }) {
  const { t } = useTranslation()
  const [height, setHeight] = useState(48)
  const shownRun = useRef(0)
  const [endlessRun, setEndlessRun] = useState(0)
  useEffect(() => {
    const timer = setTimeout(() => {
      // In a window that nobody sees no page shows itself.
      if (shownRun.current !== run && document.visibilityState === 'visible') setEndlessRun(run)
    }, LONGEST_SILENCE_MS)
    return () => clearTimeout(timer)
  }, [run])
  const scheme = useTheme().theme === ThemeMode.dark ? 'dark' : 'light'
  if (endlessRun === run)
    return (
      <p role="alert" className="border-t px-4 py-3 text-sm text-destructive">
        {t('code_block.run_endless')}
      </p>
    )
  return (
    <div
      data-ui="chat.code-run"
      className="box-content border-t"
      style={{ height: Math.min(height, MOST_HEIGHT) }}
    >
      <GuestFrame
        title={t('code_block.run_output')}
        html={`${makePage(scheme, t('code_block.run_silent'))}<!-- ${run} -->${toScript(code)}`}
        onHeight={(next) => {
          shownRun.current = run
          setHeight(next)
        }}
      />
    </div>
  )
}

export const canRun = (language: string): boolean => /^(?:js|javascript|mjs)$/i.test(language)
