import type { TFunction } from 'i18next'
import { useEffect, useState } from 'react'

/** Milliseconds since a moment, counting on while `isProcessing`; it stops where it was. */
export function usePlaceholderElapsedMs(
  isProcessing: boolean,
  createdAt: string | number,
  updateIntervalMs = 100,
): number {
  const [elapsed, setElapsed] = useState(() => (isProcessing ? millisecondsSince(createdAt) : 0))
  useEffect(() => {
    if (!isProcessing) return undefined
    const update = () => setElapsed(millisecondsSince(createdAt))
    update()
    const timer = setInterval(update, updateIntervalMs)
    return () => clearInterval(timer)
  }, [isProcessing, createdAt, updateIntervalMs])
  return elapsed
}

const millisecondsSince = (moment: string | number): number => Date.now() - new Date(moment).getTime() || 0

/** "Reasoning · 12 s"; the label alone while "0 s" would stand behind it. */
export const withElapsed = (label: string, elapsedMs: number, t: TFunction): string =>
  elapsedMs < 500 ? label : `${label} · ${formatElapsed(elapsedMs, t)}`

/** "1 min 5 s" */
export function formatElapsed(elapsedMs: number, t: TFunction): string {
  const total = Math.round(Math.max(0, Math.floor(elapsedMs)) / 1000)
  const days = Math.floor(total / 86_400)
  const hours = Math.floor((total % 86_400) / 3600)
  const minutes = Math.floor((total % 3600) / 60)
  const values = { days, hours, minutes, seconds: String(total % 60) }
  const unit = days ? 'days' : hours ? 'hours' : minutes ? 'minutes' : 'seconds'
  return t(`message.tools.placeholder.elapsed.${unit}`, values)
}
