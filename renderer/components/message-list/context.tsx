import type { MessagePart } from '@shared/data/message'
import {
  createContext,
  type ReactNode,
  use,
  useCallback,
  useLayoutEffect,
  useMemo,
  useState,
  useSyncExternalStore,
} from 'react'

import { defaultMessageRenderConfig, type MessageRenderConfig } from './preferences'
import type {
  MessageListActions,
  MessageListMeta,
  MessageListState,
  MessageListValue,
  TranslationOverlayEntry,
} from './types'

/**
 * Gives the views of messages what they show and may do. While an answer comes, the value changes with every frame; a
 * view draws again only when what it reads has changed.
 *
 *     <MessageListProvider value={{ state, actions, meta }}>…</MessageListProvider>
 *     const parts = useMessageParts(message.id)
 */
export function MessageListProvider({ value, children }: { value: MessageListValue; children: ReactNode }) {
  const [store] = useState(createStore)
  // Views that are new must find themselves in it; the others hear of it before the screen shows anything.
  store.set(value)
  useLayoutEffect(() => store.tell(), [store, value])
  return <StoreContext value={store}>{children}</StoreContext>
}

/** Any slice of the list's state; undefined outside a list. `select` must answer the same value for the same state. */
export function useMessageListState<Slice>(select: (state: MessageListState) => Slice): Slice | undefined {
  return useSlice((value) => value && select(value.state))
}

/** For callbacks that need the state of the moment and must not be drawn again with it. */
export function useMessageListReader(): () => MessageListState {
  const store = use(StoreContext)
  return useCallback(() => expectList(store?.get()).state, [store])
}

export function useMessageRenderConfig(): MessageRenderConfig {
  return useMessageListState((state) => state.renderConfig) ?? defaultMessageRenderConfig
}

/** Defined while a translation of the message is coming. */
export function useTranslationOverlayEntry(messageId: string): TranslationOverlayEntry | undefined {
  return useMessageListState((state) => state.translationOverlay?.[messageId])
}

/** Undefined outside a list. */
export function useOptionalMessageListTopicId(): string | undefined {
  return useMessageListState((state) => state.topic?.id)
}

export function useOptionalMessageListActions(): MessageListActions | undefined {
  return useSlice((value) => value?.actions)
}

export function useMessageListActions(): MessageListActions {
  return expectList(useOptionalMessageListActions())
}

export function useMessageListMeta(): MessageListMeta {
  return expectList(useSlice((value) => value?.meta))
}

// ---- parts ----------------------------------------------------------------------------------------------

/** The parts that one message item was given; views inside it need not look for them. */
export function MessagePartsScopeProvider({
  messageId,
  parts,
  children,
}: {
  messageId: string
  parts: MessagePart[]
  children: ReactNode
}) {
  const outer = use(ScopeContext)
  const scope = useMemo(() => ({ messageId, parts, outer }), [messageId, parts, outer])
  return (
    <ScopeContext value={scope}>
      <MessageScope value={messageId}>{children}</MessageScope>
    </ScopeContext>
  )
}

/** Around what a message shows: its id, apart from its parts, which change with every piece that comes. */
export const MessageScope = createContext<string | undefined>(undefined)

/** The message whose parts are being shown. */
export const useMessagePartsScopeId = (): string | undefined => use(MessageScope)

/** What a message says now, in order. */
export function useMessageParts(messageId: string): MessagePart[] {
  const scope = findScope(use(ScopeContext), messageId)
  const listed = useMessageListState((state) => (scope ? undefined : state.partsByMessageId[messageId]))
  return scope?.parts ?? listed ?? EMPTY_MESSAGE_PARTS
}

export const EMPTY_MESSAGE_PARTS: MessagePart[] = []

interface Scope {
  messageId: string
  parts: MessagePart[]
  outer: Scope | undefined
}

const ScopeContext = createContext<Scope | undefined>(undefined)

function findScope(scope: Scope | undefined, messageId: string): Scope | undefined {
  return !scope || scope.messageId === messageId ? scope : findScope(scope.outer, messageId)
}

// ---- the store ------------------------------------------------------------------------------------------

const StoreContext = createContext<Store | undefined>(undefined)

type Store = ReturnType<typeof createStore>

function createStore() {
  const listeners = new Set<() => void>()
  let current: MessageListValue | undefined
  return {
    get: () => current,
    set(value: MessageListValue) {
      current = value
    },
    tell() {
      for (const listener of listeners) listener()
    },
    subscribe(listener: () => void) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
  }
}

function useSlice<Slice>(select: (value: MessageListValue | undefined) => Slice): Slice {
  const store = use(StoreContext)
  const subscribe = useCallback((listener: () => void) => store?.subscribe(listener) ?? (() => {}), [store])
  return useSyncExternalStore(subscribe, () => select(store?.get()))
}

function expectList<Value>(value: Value | undefined): Value {
  if (value === undefined) throw new Error('This component belongs into a MessageListProvider')
  return value
}
