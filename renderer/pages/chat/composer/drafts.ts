/** What is written and not sent, by topic, while the window lives. */
const drafts = new Map<string, string>()

export const readDraft = (topicId: string): string => drafts.get(topicId) ?? ''

export function keepDraft(topicId: string, text: string): void {
  if (text) drafts.set(topicId, text)
  else drafts.delete(topicId)
}
