import type { AskUserQuestionItem } from '@renderer/components/message/tools/askUserQuestion'

/** What somebody answers to one question: some of the options, words of their own, or both. */
export interface QuestionAnswer {
  labels: readonly string[]
  other: string
}

/** Begun and not sent, by approval: whoever looks at another page meanwhile finds them again. */
const begun = new Map<string, readonly QuestionAnswer[]>()

export const readAnswers = (
  approvalId: string,
  questions: readonly AskUserQuestionItem[],
): readonly QuestionAnswer[] => begun.get(approvalId) ?? questions.map(() => ({ labels: [], other: '' }))

export const keepAnswers = (approvalId: string, answers: readonly QuestionAnswer[]): void =>
  void begun.set(approvalId, answers)

export const forgetAnswers = (approvalId: string): void => void begun.delete(approvalId)

/** Where one answer is wanted, the last choice counts; the words stay where they are. */
export function chooseOption(
  { multiSelect }: AskUserQuestionItem,
  { labels, other }: QuestionAnswer,
  label: string,
): QuestionAnswer {
  if (!multiSelect) return { labels: [label], other }
  const isChosen = labels.includes(label)
  return { labels: isChosen ? labels.filter((each) => each !== label) : [...labels, label], other }
}

export const writeOther = (
  { multiSelect }: AskUserQuestionItem,
  { labels }: QuestionAnswer,
  other: string,
): QuestionAnswer => ({ labels: multiSelect || !other.trim() ? labels : [], other })

/** Empty while the question is open. */
export function toAnswerText(
  { multiSelect }: AskUserQuestionItem,
  { labels, other }: QuestionAnswer,
): string {
  const own = multiSelect || labels.length === 0 ? [other.trim()].filter(Boolean) : []
  return [...labels, ...own].join(', ')
}
