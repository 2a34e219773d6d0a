import { isHiddenPart, isToolUIPart, type PartEntry } from '@shared/data/message'

import { areEntriesEqual } from '../parts/entries'
import {
  isAskUserQuestionPart,
  isAssociatedResultPart,
  isChannelAuthQrPart,
  isGeneratedImagePart,
  isEllipsisPart,
  isEmptyPart,
  isMeaningfulPart,
  isNavigationPart,
  isProcessToolCall,
  isReasoningMessage,
  isReportArtifactsPart,
  isSubstantiveAnswerPart,
  isVisibleProcessPart,
  isWarningPart,
} from '../parts/kinds'

/**
 * An answer is made of the work that led to it (thoughts, tool calls, the words between them) and of its result. While
 * the turn runs, everything up to the latest step counts as work; at the end the last thing said is the result.
 */

/** Steps that are shown together, or one part by itself. The key is the place of the first part. */
export type LiveLayoutItem =
  | { kind: 'process'; key: number; entries: readonly PartEntry[] }
  | { kind: 'part'; key: number; entry: PartEntry }

export function projectLiveMessageParts(entries: readonly PartEntry[]): LiveLayoutItem[] {
  const items: LiveLayoutItem[] = []
  let region: PartEntry[] = []
  const flush = () => {
    const end = region.findLastIndex(({ part }) => isVisibleProcessPart(part)) + 1
    if (end > 0) items.push({ kind: 'process', key: region[0]!.index, entries: region.slice(0, end) })
    items.push(...region.slice(end).map(toPartItem))
    region = []
  }
  entries.forEach((entry, position) => {
    const { part } = entry
    if (isHiddenPart(part) || isEmptyPart(part) || isProcessFillerText(entries, position, true)) return
    if (isWarningPart(part) || (isToolUIPart(part) && !isVisibleProcessPart(part))) {
      flush()
      items.push(toPartItem(entry))
    } else region.push(entry)
  })
  flush()
  return items
}

const toPartItem = (entry: PartEntry): LiveLayoutItem => ({ kind: 'part', key: entry.index, entry })

export const entriesOfItem = (item: LiveLayoutItem): readonly PartEntry[] =>
  item.kind === 'process' ? item.entries : [item.entry]

export const areLiveLayoutItemsEqual = (
  previous: readonly LiveLayoutItem[],
  next: readonly LiveLayoutItem[],
): boolean =>
  previous.length === next.length &&
  previous.every((item, position) => {
    const other = next[position]!
    const isSamePlace = item.kind === other.kind && item.key === other.key
    return isSamePlace && areEntriesEqual(entriesOfItem(item), entriesOfItem(other))
  })

/** The text at the end that still grows. */
export function findOpenTextTailIndex(entries: readonly PartEntry[]): number | undefined {
  const last = entries.findLast(({ part }) => !isHiddenPart(part))
  const isOpen =
    last?.part.type === 'data-code' || (last?.part.type === 'text' && last.part.state === 'streaming')
  return isOpen ? last.index : undefined
}

interface CompletedProjection {
  historyEntries: PartEntry[]
  resultEntries: PartEntry[]
  /** Calls that name the files that were made. */
  reportEntries: PartEntry[]
}

export function projectCompletedMessageParts(entries: readonly PartEntry[]): CompletedProjection {
  const reportEntries = entries.filter(({ part }) => isReportArtifactsPart(part))
  const content = entries.filter(
    ({ part }, position) =>
      !isReportArtifactsPart(part) && !isEmptyPart(part) && !isProcessFillerText(entries, position, false),
  )
  const [start, end] = findResultRange(content)
  const last = content.findLastIndex(({ part }) => !isHiddenPart(part))
  const explanation = findExplanation(content, start, end)
  const isResult = ({ part }: PartEntry, position: number) =>
    position === explanation ||
    isChannelAuthQrPart(part) ||
    isGeneratedImagePart(part) ||
    isNavigationPart(part) ||
    isWarningPart(part) ||
    // What ended the answer is never folded away with the work before it.
    (position === last && (part.type === 'data-error' || part.type === 'data-cut')) ||
    (position >= start && position < end && isResultPart(part))
  return {
    historyEntries: content.filter((entry, position) => !isResult(entry, position)),
    resultEntries: content.filter(isResult),
    reportEntries,
  }
}

const isCompanion = ({ part }: PartEntry) => isAssociatedResultPart(part) || isHiddenPart(part)
const isResultPart = (part: PartEntry['part']) =>
  isSubstantiveAnswerPart(part) ||
  isAssociatedResultPart(part) ||
  isGeneratedImagePart(part) ||
  isNavigationPart(part) ||
  isHiddenPart(part)

/** From the first position to the one after the last. */
function findResultRange(content: readonly PartEntry[]): [start: number, end: number] {
  const answer = content.findLastIndex(({ part }) => isSubstantiveAnswerPart(part))
  if (answer === -1) {
    const last = content.findLastIndex(({ part }) => !isHiddenPart(part))
    if (last === -1 || !isAssociatedResultPart(content[last]!.part)) return [0, 0]
    return [startOfRun(content, last, isCompanion), content.length]
  }

  const afterTools =
    content.findLastIndex(({ part }, position) => position < answer && isProcessToolCall(part)) + 1
  const hasQuestion = content.slice(afterTools, answer).some(({ part }) => isAskUserQuestionPart(part))
  const start = hasQuestion ? afterTools : startOfRun(content, answer, ({ part }) => isResultPart(part))
  const next = content.findIndex((entry, position) => position > answer && !isCompanion(entry))
  return [start, next === -1 ? content.length : next]
}

const textOf = ({ part }: PartEntry): string => (part.type === 'text' ? part.text.trim() : '')

/** A text of this length was written to be read, and so was one with a heading, a list, a table or code. */
const FILLER_LENGTH = 300
const HAS_STRUCTURE = /^[ \t]*(?:#{1,6} |[-*+] |\d+[.)] |\||`{3}|~{3})/m

const isWrittenToBeRead = (text: string): boolean => text.length > FILLER_LENGTH || HAS_STRUCTURE.test(text)

/** What the last calls were made of, such as a text that they have saved, where only "I have saved it" follows. */
function findExplanation(content: readonly PartEntry[], start: number, end: number): number {
  const position = content.findLastIndex((entry, at) => at < start && textOf(entry) !== '')
  const text = position < 0 ? '' : textOf(content[position]!)
  const after = content.slice(start, end).reduce((length, entry) => length + textOf(entry).length, 0)
  return isWrittenToBeRead(text) && text.length > after ? position : -1
}

/** Where the entries directly before `position` begin that pass the test. */
const startOfRun = (
  content: readonly PartEntry[],
  position: number,
  belongs: (entry: PartEntry) => boolean,
): number => content.findLastIndex((entry, before) => before < position && !belongs(entry)) + 1

/** Three dots that only announce the next step. At the end of a live answer they are held back, for it may go on. */
function isProcessFillerText(
  entries: readonly PartEntry[],
  position: number,
  holdTrailingLiveCandidate: boolean,
): boolean {
  if (!isEllipsisPart(entries[position]!.part)) return false
  const next = entries.find(({ part }, other) => other > position && isMeaningfulPart(part))
  if (next || !holdTrailingLiveCandidate) return next !== undefined && isProcessContent(next)
  const previous = entries.findLast(({ part }, other) => other < position && isMeaningfulPart(part))
  return previous !== undefined && isProcessContent(previous)
}

export const isProcessContent = ({ part }: PartEntry): boolean =>
  isReasoningMessage(part) || isToolUIPart(part)
