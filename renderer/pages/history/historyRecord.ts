import { foldText } from '@shared/utils/foldText'
import type { ReactNode } from 'react'

/** One conversation in the table of all. */
export interface HistoryRecord {
  id: string
  title: string
  updatedAt: string
  isPinned: boolean
  /** The assistant or agent that it belongs to. */
  source: { id: string; label: string; icon?: ReactNode }
  /** Of those that the status filter offers. */
  status?: string
}

interface HistoryFilter {
  text: string
  sourceId?: string
  status?: string
}

export function filterHistoryRecords(
  records: readonly HistoryRecord[],
  { text, sourceId, status }: HistoryFilter,
): HistoryRecord[] {
  const words = foldText(text).split(/\s+/).filter(Boolean)
  const isNamed = ({ title, source }: HistoryRecord): boolean => {
    if (words.length === 0) return true
    const name = foldText(`${title} ${source.label}`)
    return words.every((word) => name.includes(word))
  }
  return records.filter(
    (record) =>
      (!sourceId || record.source.id === sourceId) &&
      (!status || record.status === status) &&
      isNamed(record),
  )
}

/** What to show once some are gone: the next one that is left, else the nearest before. */
export function findRecordAfterDeletion<Item extends { id: string }>(
  items: readonly Item[],
  deletedIds: readonly string[],
  activeId: string | undefined,
): Item | undefined {
  const place = items.findIndex(({ id }) => id === activeId)
  const isLeft = ({ id }: Item) => !deletedIds.includes(id)
  if (place < 0) return undefined
  return items.slice(place + 1).find(isLeft) ?? items.slice(0, place).findLast(isLeft)
}
