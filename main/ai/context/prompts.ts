import type { OutputExcerpt } from '@shared/data/message'

/** What models are told about conversations and outputs that were shortened. */

export const CONTEXT_COMPACTION_INSTRUCTION =
  'Summarise the conversation above so that the work can go on without it. Keep goals, decisions, open tasks, preferences of the user, names, numbers, dates, addresses and file paths exactly as they were said. Keep what was said first as well as what was said last. Answer with the summary alone, in the language of the conversation.'

export const withAdditionalInstructions = (custom = ''): string =>
  custom.trim()
    ? `${CONTEXT_COMPACTION_INSTRUCTION}\n\nAdditional Instructions:\n${custom.trim()}`
    : CONTEXT_COMPACTION_INSTRUCTION

/** Some models think aloud before they answer. */
export const formatCompactSummary = (text: string): string =>
  text.replace(/<(think|thinking|analysis)>[\s\S]*?<\/\1>/g, '').trim()

export const getCompactSummaryWrapper = (summary: string): string =>
  `The beginning of this conversation no longer fits and is replaced by its summary. Go on from there without mentioning it.\n\n<conversation-summary>\n${summary}\n</conversation-summary>`

export const URI_SCHEME = 'context://vfs/'

const PERSISTED_OUTPUT = 'persisted-output'
const MAX_FRAME = 1000

/** What stands in a conversation for an output that lies in a file. */
export function getVFSOffloadReminder(
  vfsFilename: string,
  { head, tail, totalChars, totalLines }: OutputExcerpt,
  physicalPath?: string | null,
): string {
  return [
    `<${PERSISTED_OUTPUT}>`,
    `This output is too large to stand here: ${totalChars} characters in ${totalLines} lines (${URI_SCHEME}${vfsFilename}).`,
    ...(physicalPath ? [`Full output saved to: ${physicalPath}`] : []),
    ...(head ? ['', 'It begins with:', head.trimEnd()] : []),
    ...(tail ? ['', 'It ends with:', tail.trimEnd()] : []),
    `</${PERSISTED_OUTPUT}>`,
  ].join('\n')
}

/** Whole and short, as ours are: a page or a file may hold the same mark, and must not get past the limit by it. */
export const isOffloadReminder = (text: string, excerptChars: number): boolean =>
  text.length <= excerptChars + MAX_FRAME &&
  text.startsWith(`<${PERSISTED_OUTPUT}>\n`) &&
  text.endsWith(`</${PERSISTED_OUTPUT}>`)
