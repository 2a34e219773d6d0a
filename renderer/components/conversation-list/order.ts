import { getDateLocale } from '@renderer/i18n/dateLocale'

import { getLocaleFirstDayOfWeek } from '../kit'
import type { GroupResolver } from './derive'

export type TimeBucket = 'today' | 'yesterday' | 'this-week' | 'earlier'

/** Pinned items come before all of them. */
export const TIME_BUCKET_RANKS: Record<TimeBucket, number> = {
  today: 1,
  yesterday: 2,
  'this-week': 3,
  earlier: 4,
}
export const TIME_BUCKET_LABEL_KEYS: Record<TimeBucket, string> = {
  today: 'common.today',
  yesterday: 'common.yesterday',
  'this-week': 'common.this_week',
  earlier: 'common.earlier',
}

type Time = string | number | Date

/** By the days of the user's calendar; what can't be read is long ago. */
export function getResourceTimeBucket(
  timestamp: Time | null | undefined,
  now: Time = Date.now(),
): TimeBucket {
  const today = startOfDay(now)
  const day = startOfDay(timestamp ?? Number.NaN)
  if (Number.isNaN(today) || Number.isNaN(day)) return 'earlier'
  if (day === today) return 'today'
  const yesterday = daysBefore(today, 1)
  if (day === yesterday) return 'yesterday'
  const daysIntoWeek = (new Date(today).getDay() - firstDayOfWeek(getDateLocale()) + 7) % 7
  const weekStart = daysBefore(today, daysIntoWeek)
  return day === weekStart || (day > weekStart && day < yesterday) ? 'this-week' : 'earlier'
}

/** Asked once for every row of a list. */
const firstDays = new Map<string, number>()
function firstDayOfWeek(language: string): number {
  const day = firstDays.get(language) ?? getLocaleFirstDayOfWeek(language)
  firstDays.set(language, day)
  return day
}

const startOfDay = (time: Time): number => new Date(time).setHours(0, 0, 0, 0)

/** Days may have 23 or 25 hours. */
function daysBefore(day: number, count: number): number {
  const date = new Date(day)
  return date.setDate(date.getDate() - count)
}

/** The newer first, and what has no time last. */
export function compareResourceRecency(a: Time | null | undefined, b: Time | null | undefined): number {
  const valueOf = (time: Time | null | undefined) => new Date(time ?? Number.NaN).getTime() || -Infinity
  const [left, right] = [valueOf(a), valueOf(b)]
  return left === right ? 0 : right > left ? 1 : -1
}

interface Ranking<Item> {
  getRank: (item: Item) => number
  isPinned: (item: Item) => boolean
  compareWithinGroup: (a: Item, b: Item) => number
}

/** Pinned items keep the order in which they come: that of their pins. */
export function sortRankedResourceItems<Item>(
  items: readonly Item[],
  { getRank, isPinned, compareWithinGroup }: Ranking<Item>,
): Item[] {
  return items
    .map((item) => ({ item, rank: getRank(item), pinned: isPinned(item) }))
    .toSorted((a, b) => a.rank - b.rank || (a.pinned || b.pinned ? 0 : compareWithinGroup(a.item, b.item)))
    .map(({ item }) => item)
}

/** A list with one group alone needs no header. */
export function withSoleGroupLabelHidden<Item>(
  resolver: GroupResolver<Item>,
  items: readonly Item[],
  { ignoreGroupIds = [] }: { ignoreGroupIds?: readonly string[] } = {},
): GroupResolver<Item> {
  let soleId: string | undefined
  for (const item of items) {
    const id = resolver(item)?.id
    if (id === undefined || id === soleId) continue
    if (soleId !== undefined) return resolver
    soleId = id
  }
  if (soleId === undefined || ignoreGroupIds.includes(soleId)) return resolver
  return (item) => {
    const group = resolver(item)
    return group && { ...group, label: '' }
  }
}
