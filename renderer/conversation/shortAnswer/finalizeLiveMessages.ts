import { type MessagePart, readZentriMeta, withZentriMeta } from '@shared/data/message'

/** Thoughts that were broken off are over, too. What has none stays the same object. */
export function finalizeLiveMessages<Message extends { parts?: MessagePart[] }>(
  messages: readonly Message[],
): Message[] {
  return messages.map((message) =>
    message.parts?.some(isLiveThought)
      ? { ...message, parts: message.parts.map((part) => (isLiveThought(part) ? endThought(part) : part)) }
      : message,
  )
}

type LiveThought = Extract<MessagePart, { type: 'reasoning' }>

const isLiveThought = (part: MessagePart): part is LiveThought =>
  part.type === 'reasoning' && part.state === 'streaming'

function endThought(part: LiveThought): LiveThought {
  const { startedAt, thinkingMs } = readZentriMeta(part) ?? {}
  const ended = { ...part, state: 'done' as const }
  if (startedAt === undefined || thinkingMs !== undefined) return ended
  return withZentriMeta(ended, { thinkingMs: Math.max(0, Math.round(Date.now() - startedAt)) })
}
