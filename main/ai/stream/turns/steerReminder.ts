import type { ChatMessage } from '@shared/ai/chat'

/** Tells the model that the user did not wait for its answer; the message may be about that very answer. */
export const wrapSteerReminder = (text: string): string =>
  `<system-reminder>
The user sent this message while you were still working on your last answer. Take it into account from here on.
</system-reminder>

${text}`

/** Marks the last message of the user. */
export function withSteerReminder(history: ChatMessage[]): ChatMessage[] {
  const at = history.findLastIndex(({ role }) => role === 'user')
  if (at < 0) return history
  const parts = history[at]!.parts.map((part) =>
    part.type === 'text' && part.text.trim() ? { ...part, text: wrapSteerReminder(part.text) } : part,
  )
  return history.with(at, { ...history[at]!, parts })
}
