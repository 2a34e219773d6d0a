import { isToolUIPart, type MessagePart } from '@shared/data/message'
import { mapChanged } from '@shared/utils/mapChanged'

/** Whether the earlier part may stand for the later one: nothing more will happen to either. */
function canReuseSettledPart(previous: MessagePart, next: MessagePart): boolean {
  if (previous.type !== next.type) return false
  if (isToolUIPart(previous) && isToolUIPart(next)) {
    if (previous.toolCallId !== next.toolCallId || previous.state !== next.state) return false
    if (next.state === 'output-available') return !isPreliminary(previous) && !isPreliminary(next)
    return next.state === 'output-error' || next.state === 'output-denied' || next.state === 'cancelled'
  }
  switch (next.type) {
    case 'text':
    case 'reasoning': {
      const { state, text } = previous as typeof next
      return state !== 'streaming' && next.state !== 'streaming' && text === next.text
    }
    case 'file':
      return next.url === (previous as typeof next).url
    case 'source-url':
    case 'source-document':
      return next.sourceId === (previous as typeof next).sourceId
    case 'step-start':
      return true
    default:
      return false
  }
}

const isPreliminary = (part: object): boolean => 'preliminary' in part && part.preliminary === true

/** `next`, made of as many of the previous parts as still hold, since views are drawn again for new ones. */
export function shareSettledPartReferences(
  previous: MessagePart[] | undefined,
  next: MessagePart[],
): MessagePart[] {
  if (!previous?.length || !next.length) return next
  const shared = mapChanged(next, (part, index) => {
    const earlier = previous[index]
    return earlier && (earlier === part || canReuseSettledPart(earlier, part)) ? earlier : part
  })
  const isSame = shared.length === previous.length && shared.every((part, index) => part === previous[index])
  return isSame ? previous : shared
}
