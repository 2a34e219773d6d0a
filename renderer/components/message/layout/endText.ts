import type { MessagePart } from '@shared/data/message'

import { isSubstantiveAnswerPart } from '../parts/kinds'
import type { ShownMessage } from '../parts/types'

/** The text for a message that did not end as it should, unless a part of it tells the reason. */
export function getEndText(
  { role, status }: Pick<ShownMessage, 'role' | 'status'>,
  parts: readonly MessagePart[],
): string | undefined {
  if (parts.some(({ type }) => type === 'data-error')) return undefined
  switch (status) {
    case 'paused':
      return 'message.chat.completion.paused'
    case 'error':
      // The end of the program leaves no reason.
      return 'message.chat.completion.interrupted'
    case 'success':
      // Some services withhold an answer without a word. Tools and notes of our own are no such silence.
      return role === 'assistant' && parts.every(isSilent) ? 'message.chat.completion.empty' : undefined
  }
  return undefined
}

const isSilent = (part: MessagePart) =>
  part.type === 'text'
    ? !isSubstantiveAnswerPart(part)
    : part.type === 'step-start' || part.type === 'reasoning'
