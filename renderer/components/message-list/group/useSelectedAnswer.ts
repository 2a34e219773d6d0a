import { useCallback, useState } from 'react'

import { useMessageListState } from '../context'
import type { MessageListItem, MessageListState } from '../types'

type UiStateCache = MessageListState['messageUiStateCache']

/** The answer that the reader has chosen earlier, while the conversation still goes on from the same one. */
function pickPreferredSelectedMessage(
  candidates: readonly MessageListItem[],
  getMessageUiState: UiStateCache['getMessageUiState'],
): MessageListItem | undefined {
  const activeId = candidates.find((message) => message.isActiveBranch)?.id
  return candidates.find(({ id }) => {
    const { foldSelected, foldSelectedBeside } = getMessageUiState(id)
    return foldSelected && (foldSelectedBeside === undefined || foldSelectedBeside === activeId)
  })
}

/**
 * Which of several answers is shown where there is room for one. A choice outlives the view, because a long list takes down
 * what is scrolled away. It ends when the conversation goes on from another answer, or when a new one comes.
 */
export function useSelectedAnswer(
  messages: readonly MessageListItem[],
): [selected: MessageListItem, select: (messageId: string) => void] {
  const { getMessageUiState, updateMessageUiState } = useMessageListState(
    (state) => state.messageUiStateCache,
  )!
  const [known, setKnown] = useState(() => {
    const preferred = pickPreferredSelectedMessage(messages, getMessageUiState)
    return { messages, selectedId: (preferred ?? findNext(messages, [], undefined))?.id }
  })
  let { selectedId } = known
  if (known.messages !== messages) {
    const added = messages.filter(({ id }) => !known.messages.some((earlier) => earlier.id === id))
    const wasActive = known.messages.find((message) => message.isActiveBranch)?.id
    const active = messages.find((message) => message.isActiveBranch)
    if (active && active.id !== wasActive) selectedId = active.id
    else if (added.length || !messages.some(({ id }) => id === selectedId))
      selectedId = findNext(messages, added, getMessageUiState)?.id
    setKnown({ messages, selectedId })
  }

  const select = useCallback(
    (messageId: string) => {
      const beside = messages.find((message) => message.isActiveBranch)?.id
      for (const { id } of messages)
        updateMessageUiState(id, { foldSelected: id === messageId, foldSelectedBeside: beside })
      setKnown({ messages, selectedId: messageId })
    },
    [messages, updateMessageUiState],
  )
  return [messages.find(({ id }) => id === selectedId) ?? messages.at(-1)!, select]
}

function findNext(
  messages: readonly MessageListItem[],
  added: readonly MessageListItem[],
  getMessageUiState: UiStateCache['getMessageUiState'] | undefined,
): MessageListItem | undefined {
  const candidates = added.length ? added : messages
  return (
    (getMessageUiState && pickPreferredSelectedMessage(candidates, getMessageUiState)) ??
    messages.find((message) => message.isActiveBranch) ??
    candidates.at(-1)
  )
}
