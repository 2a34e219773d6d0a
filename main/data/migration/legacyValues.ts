import { isRecord } from '@shared/utils/isRecord'
import { validate } from 'uuid'

import type { MigrationContext } from './types'

/** Old records hold times as milliseconds, as texts of either kind, or not at all. */
export function readTime(value: unknown): number | undefined {
  if (value instanceof Date) return readTime(value.getTime())
  if (typeof value !== 'number' && typeof value !== 'string') return undefined
  const time = typeof value === 'string' && !/^\d+$/.test(value) ? Date.parse(value) : Number(value)
  return Number.isSafeInteger(time) && time > 0 && time <= MAX_TIME ? time : undefined
}

/** The last one that a `Date` can hold. */
const MAX_TIME = 8.64e15

export const readText = (value: unknown): string | undefined =>
  typeof value === 'string' && value !== '' ? value : undefined

export const readList = (value: unknown): unknown[] => (Array.isArray(value) ? (value as unknown[]) : [])

/** The records of a list; whatever else stands in it is left out and reported. */
export function readRecords(context: MigrationContext, list: readonly unknown[]): Record<string, unknown>[] {
  const records = list.filter(isRecord)
  for (let i = records.length; i < list.length; i += 1) context.skip('damaged', '')
  return records
}

/** Today's pins, tags and searches know records by UUIDs alone. */
export const isUsableId = (id: unknown): id is string => typeof id === 'string' && validate(id)
