import type { TFunction } from 'i18next'

const STEPS = [
  { unit: 'minutes', minutes: 1, end: 60 },
  { unit: 'hours', minutes: 60, end: 24 * 60 },
  { unit: 'days', minutes: 24 * 60, end: 30 * 24 * 60 },
  { unit: 'months', minutes: 30 * 24 * 60, end: Infinity },
]

/** "5 minutes ago"; a date to come counts as now. */
export function timeAgo(t: TFunction, date: string): string {
  const age = Math.floor((Date.now() - Date.parse(date)) / 60_000)
  const step = STEPS.find(({ end }) => age < end)
  if (!step || age < 1) return t('library.time_ago.just_now')
  return t(`library.time_ago.${step.unit}`, { count: Math.floor(age / step.minutes) })
}
