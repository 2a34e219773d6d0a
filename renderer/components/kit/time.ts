const MINUTE = 60_000
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR

/** Returns a function that formats durations, as in "840ms", "3.2s" and "2m 3.4s". */
export function createDurationFormatter(language: string): (ms: number) => string {
  const unit = (name: string, maximumFractionDigits: number) =>
    new Intl.NumberFormat(language, {
      style: 'unit',
      unit: name,
      unitDisplay: 'narrow',
      maximumFractionDigits,
    })
  const milliseconds = unit('millisecond', 0)
  const seconds = unit('second', 1)
  const minutes = unit('minute', 0)
  const list = new Intl.ListFormat(language, { type: 'unit', style: 'narrow' })

  return (ms) => {
    if (ms < 1000) return milliseconds.format(Math.round(ms))
    const tenths = Math.round(ms / 100)
    if (tenths < 600) return seconds.format(tenths / 10)
    return list.format([minutes.format(Math.floor(tenths / 600)), seconds.format((tenths % 600) / 10)])
  }
}

/** `getWeekInfo` is still missing in TypeScript's own types. */
type LocaleWithWeek = Intl.Locale & { getWeekInfo(): { firstDay: number } }

/** The first day of the week in the region of a language: 0 for Sunday to 6. */
export function getLocaleFirstDayOfWeek(language?: string): number {
  const locale = new Intl.Locale(language ?? new Intl.DateTimeFormat().resolvedOptions().locale)
  return (locale as LocaleWithWeek).getWeekInfo().firstDay % 7
}

/** Formats a time relative to now, as in "5 minutes ago" or "yesterday"; never in weeks, months or years. */
export function formatRelativeTime(
  value: Date | string | number,
  language: string,
  now: Date | number = Date.now(),
): string {
  const format = new Intl.RelativeTimeFormat(language, { numeric: 'auto' })
  const difference = new Date(value).getTime() - new Date(now).getTime()
  const minutes = Math.round(difference / MINUTE)
  if (minutes === 0) return format.format(0, 'second')
  if (Math.abs(minutes) < 60) return format.format(minutes, 'minute')
  const hours = Math.round(difference / HOUR)
  if (Math.abs(hours) < 24) return format.format(hours, 'hour')
  return format.format(Math.round(difference / DAY), 'day')
}
