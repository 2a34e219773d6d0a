import { useState } from 'react'

import { useWindowFrame } from '../window/WindowFrame'

interface PaneStateOptions {
  /** One conversation alone, which has no list. */
  isMessageOnlyView?: boolean
  persistedPaneOpen: boolean
  setPersistedPaneOpen: (isOpen: boolean) => void
}

/** Whether the list beside a conversation is shown. A window of its own keeps that to itself. */
export function useConversationShellPaneState({
  isMessageOnlyView = false,
  persistedPaneOpen,
  setPersistedPaneOpen,
}: PaneStateOptions) {
  const isWindowFrame = useWindowFrame().mode === 'window'
  const [isOpenInWindow, setIsOpenInWindow] = useState(false)
  const [isAutoCollapsed, handlePaneAutoCollapseChange] = useState(false)
  const isWanted = isWindowFrame ? isOpenInWindow : persistedPaneOpen
  const shellPaneOpen = !isMessageOnlyView && isWanted && !isAutoCollapsed

  const setShellPaneOpen = (isOpen: boolean) => {
    handlePaneAutoCollapseChange(false)
    if (isWindowFrame) setIsOpenInWindow(isOpen)
    else if (isOpen !== persistedPaneOpen) setPersistedPaneOpen(isOpen)
  }
  return {
    isWindowFrame,
    shellPaneOpen,
    setShellPaneOpen,
    toggleShellPane() {
      if (!isMessageOnlyView) setShellPaneOpen(!shellPaneOpen)
    },
    /** The shell has no room for the list, or has it again. */
    handlePaneAutoCollapseChange,
  }
}
