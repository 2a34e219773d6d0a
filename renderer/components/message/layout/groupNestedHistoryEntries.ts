import { isHiddenPart, isToolUIPart, type PartEntry } from '@shared/data/message'

import { getEntryKey, type GroupedEntry, groupPartEntries } from '../parts/entries'
import { isAskUserQuestionPart } from '../parts/kinds'

/** Steps that follow each other, or what was said between them. The key is the place of the first part. */
type NestedHistoryItem =
  | { kind: 'content'; key: number; entry: GroupedEntry }
  | { kind: 'process'; key: number; entries: readonly PartEntry[] }

export function groupNestedHistoryEntries(entries: readonly PartEntry[]): NestedHistoryItem[] {
  const items: NestedHistoryItem[] = []
  let run: PartEntry[] = []
  const flush = () => {
    if (run[0] && isStep(run[0])) items.push({ kind: 'process', key: run[0].index, entries: run })
    else
      items.push(
        ...groupPartEntries(run).map((entry): NestedHistoryItem => ({
          kind: 'content',
          key: getEntryKey(entry),
          entry,
        })),
      )
    run = []
  }
  for (const entry of entries) {
    if (isHiddenPart(entry.part)) continue
    if (run[0] && isStep(run[0]) !== isStep(entry)) flush()
    run.push(entry)
  }
  flush()
  return items
}

const isStep = ({ part }: PartEntry): boolean =>
  part.type === 'reasoning' || (isToolUIPart(part) && !isAskUserQuestionPart(part))
