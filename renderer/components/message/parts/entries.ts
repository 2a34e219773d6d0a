import {
  type DataPart,
  isImageFilePart,
  isToolUIPart,
  type MessagePart,
  type PartEntry,
} from '@shared/data/message'

import { isAskUserQuestionPart } from './kinds'

/** The parts that one view shows: a single one, or neighbours of the same kind. */
export type GroupedEntry = PartEntry | readonly PartEntry[]

/** Names a part in every place that remembers something of it. */
export const getPartId = (messageId: string, index: number): string => `${messageId}-part-${index}`

export const entriesOf = (entry: GroupedEntry): readonly PartEntry[] => ('part' in entry ? [entry] : entry)

/** The same while a group grows. */
export const getEntryKey = (entry: GroupedEntry): number => entriesOf(entry)[0]!.index

/** A part that changed is a new object. */
export const areEntriesEqual = (a: readonly PartEntry[], b: readonly PartEntry[]): boolean =>
  a.length === b.length &&
  a.every(({ part, index }, position) => {
    const other = b[position]!
    return part === other.part && index === other.index
  })

export function groupPartEntries(entries: readonly PartEntry[]): GroupedEntry[] {
  const groups: (PartEntry | PartEntry[])[] = []
  for (const entry of entries) {
    const last = groups.at(-1)
    if (Array.isArray(last) && belongTogether(last[0]!.part, entry.part)) last.push(entry)
    else groups.push(opensGroup(entry.part) ? [entry] : entry)
  }
  return groups
}

const isToolGroupPart = (part: MessagePart): boolean => isToolUIPart(part) && !isAskUserQuestionPart(part)

const opensGroup = (part: MessagePart): boolean =>
  isImageFilePart(part) || part.type === 'data-video' || isToolGroupPart(part)

function belongTogether(first: MessagePart, next: MessagePart): boolean {
  // An answer may refer to several places of one film.
  if (first.type === 'data-video') return next.type === 'data-video' && filmOf(next) === filmOf(first)
  return isImageFilePart(first) ? isImageFilePart(next) : isToolGroupPart(next)
}

const filmOf = ({ data }: DataPart<'video'>) => data.filePath ?? data.url
