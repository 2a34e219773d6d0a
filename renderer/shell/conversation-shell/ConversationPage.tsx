import { LibraryIcon } from 'lucide-react'
import { lazy, type ReactNode, Suspense, useEffect } from 'react'
import { useTranslation } from 'react-i18next'

import { ConversationSidebarToggleButton } from '@renderer/components/conversation-list'
import { ReadFailure } from '@renderer/components/error/ReadFailure'
import { usePreference } from '@renderer/hooks/usePreference'

import { useCloseCurrentTab } from '../navigation/useCloseCurrentTab'
import { ConversationShell } from './ConversationShell'
import { RightPanelViewport } from './right-pane/RightPanelViewport'
import { ConversationTopBarPortalHost } from './topBarPortal'
import { useConversationCenterSurface } from './useCenterSurface'
import { useConversationShellPaneState } from './usePaneState'

const ConversationResourceView = lazy(async () => ({
  default: (await import('../ConversationResourceView')).ConversationResourceView,
}))

/**
 * The list of a page, which opens and closes, and what takes the place of the conversation: the history, and the
 * library of the assistants or agents.
 */
export function useConversationPage(
  activeId: string | undefined,
  onOpen: (id: string | undefined) => void,
  libraryKind: 'assistant' | 'agent',
) {
  const { t } = useTranslation()
  const [isListShown, setIsListShown] = usePreference('topic.tab.show')
  const pane = useConversationShellPaneState({
    persistedPaneOpen: isListShown,
    // The setter has told of a failure in the log, and the list shows what is stored.
    setPersistedPaneOpen: (isOpen) => void setIsListShown(isOpen).catch(() => {}),
  })
  const { historyActive, toggleHistory, closeSurface, ...surface } = useConversationCenterSurface({
    conversationKey: activeId ?? '',
    resourceDefinitions: [
      {
        id: 'library',
        kind: libraryKind,
        icon: <LibraryIcon aria-hidden />,
        label: t(`library.title.${libraryKind}`),
      },
    ],
  })
  const open = (id: string | undefined) => {
    closeSurface()
    onOpen(id)
  }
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
    libraryKind,
    isLibraryShown: surface.activeResourceKind !== null,
    resourceMenuItems: surface.resourceMenuItems,
    /** Neither the history nor the library stands in the conversation's place. */
    isConversationShown: !historyActive && surface.activeResourceKind === null,
    showConversation: closeSurface,
    open,
    /** For the history. */
    historyProps: {
      activeId,
      onShow: onOpen,
      onOpen: open,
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
  /** Begins a conversation with an assistant or agent of the library. */
  onStartWith: (id: string) => unknown
}

export function ConversationPage({
  page,
  list,
  history,
  topRightTool,
  center,
  onStartWith,
}: ConversationPageProps) {
  const { pane, sidebarToggle, isHistoryShown, isLibraryShown, libraryKind } = page
  const shell = {
    pane: list,
    paneOpen: pane.shellPaneOpen,
    onPaneCollapse: () => pane.setShellPaneOpen(false),
    onPaneAutoCollapseChange: pane.handlePaneAutoCollapseChange,
  }
  if (isHistoryShown) return <ConversationShell {...shell} center={history} />
  if (isLibraryShown) {
    const startWith = (id: string) => {
      page.showConversation()
      return onStartWith(id)
    }
    const library = (
      <Suspense>
        <ConversationResourceView
          kind={libraryKind}
          toolbarLeading={sidebarToggle}
          onOpenConversation={startWith}
          onClose={page.showConversation}
        />
      </Suspense>
    )
    return <ConversationShell {...shell} center={library} />
  }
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
