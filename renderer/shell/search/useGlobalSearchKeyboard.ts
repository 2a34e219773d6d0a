import { useMemo, useState } from 'react'

import type {
  GlobalSearchPanelGroup,
  GlobalSearchPanelItem,
  GroupFooter,
  MessageSearchGroup,
  PanelMode,
} from './types'

export const GLOBAL_MESSAGE_SEARCH_LOAD_MORE_ITEM_ID = 'message-load-more'

export const getGlobalSearchFooterItemId = (groupId: string, { kind }: GroupFooter): string =>
  `footer:${groupId}:${kind}`

interface KeyboardInput {
  groups: readonly GlobalSearchPanelGroup[]
  messageGroups: readonly MessageSearchGroup[]
  hasMoreMessageResults: boolean
  panelMode: PanelMode
}

const NO_ITEMS: GlobalSearchPanelItem[] = []

/** Which rows the arrow keys reach, and the one that they have reached. */
export function useGlobalSearchKeyboard({
  groups,
  messageGroups,
  hasMoreMessageResults,
  panelMode,
}: KeyboardInput) {
  const isMessageSearchMode = panelMode === 'message-search'
  const selectableItems = useMemo(
    () =>
      isMessageSearchMode
        ? NO_ITEMS
        : groups.flatMap(({ id, items, footer }): GlobalSearchPanelItem[] => [
            ...items.filter(({ kind }) => kind !== 'message-parent'),
            ...(footer
              ? [{ kind: 'footer' as const, id: getGlobalSearchFooterItemId(id, footer), footer }]
              : []),
          ]),
    [isMessageSearchMode, groups],
  )
  const messageSelectableItems = useMemo<GlobalSearchPanelItem[]>(
    () => messageGroups.flatMap(({ items }) => items),
    [messageGroups],
  )
  const keyboardItems = useMemo(() => {
    if (!isMessageSearchMode) return selectableItems
    if (!hasMoreMessageResults) return messageSelectableItems
    return [
      ...messageSelectableItems,
      { kind: 'message-load-more' as const, id: GLOBAL_MESSAGE_SEARCH_LOAD_MORE_ITEM_ID },
    ]
  }, [isMessageSearchMode, selectableItems, messageSelectableItems, hasMoreMessageResults])

  const [wantedId, setActiveItemId] = useState<string>()
  // The first one, where the last choice is gone.
  const activeItem = keyboardItems.find(({ id }) => id === wantedId) ?? keyboardItems[0]
  const activeItemId = activeItem?.id

  const moveActiveItem = (direction: 1 | -1) => {
    const { length } = keyboardItems
    if (!length) return
    const index = Math.max(
      keyboardItems.findIndex(({ id }) => id === activeItemId),
      0,
    )
    setActiveItemId(keyboardItems[(index + direction + length) % length]!.id)
  }
  return {
    activeItem,
    activeItemId,
    keyboardItems,
    messageSelectableItems,
    selectableItems,
    moveActiveItem,
    setActiveItemId,
  }
}
