import { isHiddenPart } from '@shared/data/message'

import i18n from '@renderer/i18n'
import type { UiMessage } from '@renderer/services/messages/messageListItem'

const told = new WeakMap<UiMessage, UiMessage>()

/** An answer that has ended without a word says at least that. The same message gives the same answer. */
export function withNoResponse(message: UiMessage): UiMessage {
  const { role, parts, metadata } = message
  const isSilent =
    metadata?.status === 'error'
      ? !parts.some(({ type }) => type === 'data-error')
      : metadata?.status === 'success' && parts.every(isHiddenPart)
  if (role !== 'assistant' || !isSilent) return message
  const known = told.get(message)
  if (known) return known
  // The application itself may have ended in the middle.
  const reason = metadata?.status === 'error' ? 'message.chat.completion.interrupted' : 'error.no_response'
  const data = { name: 'AgentRuntimeError', message: i18n.t(reason), stack: null }
  const complete: UiMessage = { ...message, parts: [...parts, { type: 'data-error', data }] }
  told.set(message, complete)
  return complete
}
