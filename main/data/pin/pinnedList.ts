import type { CursorPage } from '@shared/data/api/define'

import { loggerService } from '../../core/logger'

const logger = loggerService.withContext('DataApi:PinnedList')

/**
 * Lists that show pinned items first are read in two sections: the pinned ones in the order of their pins,
 * then all others in their own order. The cursor says in which section the last page ended, and where.
 */
interface PinnedListCursor {
  section: 'pin' | 'entity'
  /** Null at the start of the entity section. */
  orderKey: string | null
  id: string | null
}

/** A place in one section: what comes next is greater by order key, then by id. */
interface Place {
  orderKey: string
  id: string
}
const START: Place = { orderKey: '', id: '' }

export const FIRST_PAGE_CURSOR: PinnedListCursor = { section: 'pin', ...START }

const encodePinCursor = (orderKey: string, id: string): string => `pin:${orderKey}:${id}`
const encodeEntityCursor = (orderKey: string, id: string): string => `entity:${orderKey}:${id}`
const encodeEntitySectionStart = (): string => 'entity:'

/** `context` names the list in the log. A cursor that makes no sense starts the list anew. */
export function decodePinnedListCursor(raw: string | undefined, context: string): PinnedListCursor {
  if (!raw) return FIRST_PAGE_CURSOR
  const [section, rest] = splitAtColon(raw)
  if (rest === undefined) return warnAndFallback(raw, context, 'no section separator')
  if (section !== 'pin' && section !== 'entity') {
    return warnAndFallback(raw, context, `unknown cursor section "${section}"`)
  }
  if (section === 'entity' && rest === '') return { section, orderKey: null, id: null }
  const [orderKey, id] = splitAtColon(rest)
  if (id === undefined) {
    return warnAndFallback(raw, context, `malformed ${section} cursor (missing id separator)`)
  }
  if (!orderKey || !id) {
    return warnAndFallback(raw, context, `malformed ${section} cursor (empty orderKey or id)`)
  }
  return { section, orderKey, id }
}

function warnAndFallback(raw: string, context: string, reason: string): PinnedListCursor {
  logger.warn('Unusable cursor, starting from the first page', { cursor: raw, context, reason })
  return FIRST_PAGE_CURSOR
}

interface PinnedSections<Row extends Place> {
  /** Pinned items after a place, by the order key of their pins. */
  readPinned(after: Place, limit: number): (Row & { pinOrderKey: string })[]
  readOthers(after: Place, limit: number): Row[]
}

/** Reads one row more than it returns in each section: no count is needed to know whether more follow. */
export function readPinnedList<Row extends Place>(
  limit: number,
  cursor: PinnedListCursor,
  { readPinned, readOthers }: PinnedSections<Row>,
): CursorPage<Row> {
  const after: Place = cursor.orderKey ? (cursor as Place) : START
  const items: Row[] = []
  if (cursor.section === 'pin') {
    const pinned = readPinned(after, limit + 1)
    if (pinned.length === 0 && after !== START) return { items, nextCursor: encodeEntitySectionStart() }
    items.push(...pinned.slice(0, limit))
    if (pinned.length > limit) {
      const last = pinned[limit - 1]!
      return { items, nextCursor: encodePinCursor(last.pinOrderKey, last.id) }
    }
    if (items.length === limit) return { items, nextCursor: encodeEntitySectionStart() }
  }
  const places = limit - items.length
  const others = readOthers(cursor.section === 'entity' ? after : START, places + 1)
  items.push(...others.slice(0, places))
  if (others.length <= places) return { items }
  const last = items.at(-1)!
  return { items, nextCursor: encodeEntityCursor(last.orderKey, last.id) }
}

function splitAtColon(text: string): [string, string | undefined] {
  const at = text.indexOf(':')
  return at === -1 ? [text, undefined] : [text.slice(0, at), text.slice(at + 1)]
}
