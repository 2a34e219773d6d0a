import { getTokensPerSecond } from '@shared/data/usage'

/** Days are those of the person's calendar. They are counted by date, since some have 23 or 25 hours. */

export { getTokensPerSecond as getGenerationTokensPerSecond }

export interface TimeRange {
  from?: number
  to?: number
}

export const WINDOW_KEYS = ['7d', '30d', '90d', '365d', 'all'] as const
export type WindowKey = (typeof WINDOW_KEYS)[number]
const WINDOW_DAYS: Record<WindowKey, number | undefined> = {
  '7d': 7,
  '30d': 30,
  '90d': 90,
  '365d': 365,
  all: undefined,
}

export type Rollup = 'daily' | 'weekly' | 'monthly'

/** Undefined: without an end. */
const getWindowDays = (key: WindowKey): number | undefined => WINDOW_DAYS[key]

/** The days through today. */
export function getWindowRange(key: WindowKey, now = new Date()): TimeRange {
  const days = getWindowDays(key)
  if (days === undefined) return {}
  return { from: startOfLocalDay(addDays(now, 1 - days)).getTime(), to: endOfLocalDay(now).getTime() }
}

/** As many days, just before the window; all time has nothing before it. */
export function getPreviousWindowRange(key: WindowKey, now = new Date()): Required<TimeRange> | undefined {
  const days = getWindowDays(key)
  const { from } = getWindowRange(key, now)
  if (days === undefined || from === undefined) return undefined
  const first = new Date(from)
  return {
    from: startOfLocalDay(addDays(first, -days)).getTime(),
    to: endOfLocalDay(addDays(first, -1)).getTime(),
  }
}

export const startOfLocalDay = (date: Date): Date =>
  new Date(date.getFullYear(), date.getMonth(), date.getDate())

export const endOfLocalDay = (date: Date): Date =>
  new Date(date.getFullYear(), date.getMonth(), date.getDate(), 23, 59, 59, 999)

export const addDays = (date: Date, days: number): Date =>
  new Date(date.getFullYear(), date.getMonth(), date.getDate() + days)

export function startOfLocalWeek(date: Date, firstDayOfWeek: number): Date {
  return addDays(date, -((date.getDay() - firstDayOfWeek + 7) % 7))
}

export const endOfLocalWeek = (date: Date, firstDayOfWeek: number): Date =>
  addDays(startOfLocalWeek(date, firstDayOfWeek), 6)

/** "2024-03-06" */
export function toDateKey(date: Date): string {
  const pad = (value: number, length: number) => String(value).padStart(length, '0')
  return [pad(date.getFullYear(), 4), pad(date.getMonth() + 1, 2), pad(date.getDate(), 2)].join('-')
}

export const getToday = (): string => toDateKey(new Date())

export function parseDateKey(key: string): Date {
  const [year = 0, month = 1, day = 1] = key.split('-').map(Number)
  return new Date(year, month - 1, day)
}

/** The first day of the month or week that a day belongs to. */
export function toPeriodKey(dateKey: string, rollup: Rollup, firstDayOfWeek: number): string {
  if (rollup === 'monthly') return `${dateKey.slice(0, 7)}-01`
  if (rollup === 'weekly') return toDateKey(startOfLocalWeek(parseDateKey(dateKey), firstDayOfWeek))
  return dateKey
}

export function* eachDay(first: Date, last: Date): Generator<Date> {
  for (let day = startOfLocalDay(first); day <= last; day = addDays(day, 1)) yield day
}

/** The longest run of days without a gap. */
export function getLongestStreak(dateKeys: readonly string[]): number {
  let best = 0
  let running = 0
  let expected: string | undefined
  for (const key of dateKeys.toSorted()) {
    running = key === expected ? running + 1 : 1
    best = Math.max(best, running)
    expected = toDateKey(addDays(parseDateKey(key), 1))
  }
  return best
}
