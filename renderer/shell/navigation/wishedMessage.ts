import { useCallback, useSyncExternalStore } from 'react'

import { KeyedListeners } from '@renderer/services/KeyedListeners'

import { useCurrentTabId } from '../tabs/TabsProvider'

interface WishedMessage {
  /** The topic or session that holds it. */
  conversationId: string
  messageId: string
  /** What was searched there. */
  words?: readonly string[]
}

/** By tab. A wish waits until the tab's page has come and shown the message. */
const wishes = new Map<string, WishedMessage>()
const listeners = new KeyedListeners()

/** Has the page of a tab show a message, now or when it is there. */
export function wishForMessage(tabId: string, wish: WishedMessage): void {
  wishes.set(tabId, wish)
  listeners.tell(tabId)
}

/** The message that the tab around the caller shall show, and the way to say that it does. */
export function useWishedMessage(conversationId: string): {
  wish: WishedMessage | undefined
  fulfil: () => void
} {
  const tabId = useCurrentTabId() ?? ''
  const subscribe = useCallback((listener: () => void) => listeners.add(tabId, listener), [tabId])
  const wish = useSyncExternalStore(subscribe, () => wishes.get(tabId))
  const fulfil = useCallback(() => {
    wishes.delete(tabId)
    listeners.tell(tabId)
  }, [tabId])
  return { wish: wish?.conversationId === conversationId ? wish : undefined, fulfil }
}
