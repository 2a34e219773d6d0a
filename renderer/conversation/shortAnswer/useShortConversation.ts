import { useEffect, useState, useSyncExternalStore } from 'react'

import { ShortConversation } from './ShortConversation'

/** Questions and answers that live as long as the component is shown; an answer on its way ends with it. */
export function useShortConversation() {
  const [conversation] = useState(() => new ShortConversation())
  const state = useSyncExternalStore(conversation.subscribe, conversation.getState)
  useEffect(() => conversation.clear, [conversation])
  const { ask, askAgain, stop, clear } = conversation
  return { ...state, ask, askAgain, stop, clear }
}
