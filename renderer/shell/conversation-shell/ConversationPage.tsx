import { type ReactNode, useEffect } from 'react'

import { ReadFailure } from '@renderer/components/error/ReadFailure'
import { ConversationSidebarToggleButton } from '@renderer/components/resource-list'
import { usePreference } from '@renderer/hooks/usePreference'

import { useCloseCurrentTab } from '../navigation/useCloseCurrentTab'
import { ConversationShell } from './ConversationShell'
import { RightPanelViewport } from './right-pane/RightPanelViewport'
import { ConversationTopBarPortalHost } from './topBarPortal'
import { useConversationCenterSurface } from './useCenterSurface'
import { useConversationShellPaneState } from './usePaneState'

/** The list of a page, which opens and closes, and the history, which takes the place of the conversation. */
export function useConversationPage(activeId: string | undefined, onOpen: (id: string | undefined) => void) {
  const [isListShown, setIsListShown] = usePreference('topic.tab.show')
  const pane = useConversationShellPaneState({
    persistedPaneOpen: isListShown,
    // The setter has told of a failure in the log, and the list shows what is stored.
    setPersistedPaneOpen: (isOpen) => void setIsListShown(isOpen).catch(() => {}),
  })
  const { historyActive, toggleHistory, closeSurface } = useConversationCenterSurface({
    conversationKey: activeId ?? '',
  })
  const sidebarToggle = (
    <ConversationSidebarToggleButton
      sidebarOpen={pane.shellPaneOpen}
      onSidebarToggle={pane.toggleShellPane}
      tooltipPlacement="bottom"
    />
  )
  return {
    pane,
    sidebarToggle,
    isHistoryShown: historyActive,
    toggleHistory,
    /** For the history. */
    historyProps: {
      activeId,
      onShow: onOpen,
      onOpen(id: string) {
        closeSurface()
        onOpen(id)
      },
      onClose: closeSurface,
      toolbarLeading: sidebarToggle,
    },
  }
}

interface ConversationPageProps {
  page: ReturnType<typeof useConversationPage>
  list: ReactNode
  history: ReactNode
  topRightTool: ReactNode
  center: ReactNode
}

export function ConversationPage({ page, list, history, topRightTool, center }: ConversationPageProps) {
  const { pane, sidebarToggle, isHistoryShown } = page
  const shell = {
    pane: list,
    paneOpen: pane.shellPaneOpen,
    onPaneCollapse: () => pane.setShellPaneOpen(false),
    onPaneAutoCollapseChange: pane.handlePaneAutoCollapseChange,
  }
  if (isHistoryShown) return <ConversationShell {...shell} center={history} />
  return (
    <ConversationShell
      {...shell}
      topBar={<ConversationTopBarPortalHost>{sidebarToggle}</ConversationTopBarPortalHost>}
      topRightTool={topRightTool}
      showTopRightToolWhenPaneOpen
      rightPane={<RightPanelViewport />}
      center={center}
    />
  )
}

interface SingleConversationProps {
  /** Nothing while it is read. */
  children: ReactNode
  isGone: boolean
  error: Error | undefined
  onRetry: () => Promise<unknown>
  topRightTool: ReactNode
}

/** One conversation without a list; it goes away with it. */
export function SingleConversation({
  children,
  isGone,
  error,
  onRetry,
  topRightTool,
}: SingleConversationProps) {
  const close = useCloseCurrentTab()
  useEffect(() => {
    if (isGone) close()
  }, [isGone, close])
  return (
    <ConversationShell
      topBar={<ConversationTopBarPortalHost />}
      topRightTool={topRightTool}
      showTopRightToolWhenPaneOpen
      rightPane={<RightPanelViewport />}
      center={children ?? (error && !isGone && <ReadFailure error={error} onRetry={onRetry} />)}
    />
  )
}
