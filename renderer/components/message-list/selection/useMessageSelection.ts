import { useCallback, useMemo, useState } from 'react'

import type { MessageListState } from '../types'

const NOTHING: readonly string[] = []

/** Which messages of a conversation are chosen, to be copied, saved or deleted together. */
export function useMessageSelection() {
  /** Undefined while nobody chooses. */
  const [chosen, setChosen] = useState<readonly string[]>()
  const selection = useMemo<MessageListState['selection']>(
    () => ({ enabled: true, isMultiSelectMode: chosen !== undefined, selectedMessageIds: chosen ?? NOTHING }),
    [chosen],
  )
  const selectMessages = useCallback((messageIds: readonly string[], isSelected = true) => {
    setChosen((known = NOTHING) => {
      const others = known.filter((id) => !messageIds.includes(id))
      return isSelected ? [...others, ...messageIds] : others
    })
  }, [])
  const endSelection = useCallback(() => setChosen(undefined), [])
  return { selection, selectMessages, endSelection }
}

/** In the order of the list; those that it doesn't know come last. */
export function getOrderedSelectedMessageIds(
  selectedIds: readonly string[],
  items: readonly { id: string }[],
): string[] {
  const selected = new Set(selectedIds)
  const known = items.map(({ id }) => id).filter((id) => selected.has(id))
  return [...known, ...selectedIds.filter((id) => !known.includes(id))]
}
