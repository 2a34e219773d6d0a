import { type ReactNode, type Ref, useEffect, useRef } from 'react'

import { cn } from '@renderer/components/kit'
import { useLatest } from '@renderer/hooks/useLatest'

import { PageFrame } from '../page/PageFrame'
import { PageSidebar } from './PageSidebar'
import { useOptionalRightPanelActions, useOptionalRightPanelState } from './right-pane/RightPanelProvider'
import { LEAST_RIGHT_PANE_WIDTH, useRightPaneWidth } from './right-pane/RightPanelViewport'
import { ConversationTopBarPortalProvider } from './topBarPortal'
import { useElementWidth } from './useElementWidth'

interface ConversationShellProps {
  id?: string
  className?: string
  /** The list beside the conversation. */
  pane?: ReactNode
  paneOpen?: boolean
  onPaneCollapse?: () => void
  /** Hears when the list has no room, and when it has again. Hand in the same function. */
  onPaneAutoCollapseChange?: (isCollapsed: boolean) => void
  topBar?: ReactNode
  topRightTool?: ReactNode
  showTopRightToolWhenPaneOpen?: boolean
  center: ReactNode
  centerId?: string
  centerRef?: Ref<HTMLDivElement>
  centerClassName?: string
  /** Lies over the conversation. */
  sidePanel?: ReactNode
  /** A `RightPanelViewport`, within a `RightPanelProvider` around the shell. */
  rightPane?: ReactNode
}

/** The frame of every page that shows a conversation: its list, its top bar, its right pane. */
export function ConversationShell({
  id,
  className,
  pane,
  paneOpen = false,
  onPaneCollapse,
  onPaneAutoCollapseChange,
  topBar,
  topRightTool,
  showTopRightToolWhenPaneOpen,
  center,
  centerId,
  centerRef,
  centerClassName,
  sidePanel,
  rightPane,
}: ConversationShellProps) {
  const view = useRef<HTMLDivElement>(null)
  useAutoCollapse(view, paneOpen, onPaneAutoCollapseChange)
  const list = pane && (
    <PageSidebar open={paneOpen} onPaneCollapse={onPaneCollapse}>
      {pane}
    </PageSidebar>
  )
  return (
    <ConversationTopBarPortalProvider>
      <div ref={view} id={id} data-ui="chat.view" className={cn('size-full', className)}>
        <PageFrame list={list} className="flex">
          <div className="flex min-w-0 flex-1 flex-col">
            {(topBar || topRightTool) && (
              <ConversationShellTopBar
                topRightTool={topRightTool}
                showTopRightToolWhenPaneOpen={showTopRightToolWhenPaneOpen}
              >
                {topBar}
              </ConversationShellTopBar>
            )}
            <div id={centerId} ref={centerRef} className={cn('relative min-h-0 flex-1', centerClassName)}>
              {center}
            </div>
          </div>
          {rightPane}
          {sidePanel}
        </PageFrame>
      </div>
    </ConversationTopBarPortalProvider>
  )
}

interface TopBarProps {
  topRightTool?: ReactNode
  showTopRightToolWhenPaneOpen?: boolean
  children?: ReactNode
}

function ConversationShellTopBar({
  topRightTool,
  showTopRightToolWhenPaneOpen = false,
  children,
}: TopBarProps) {
  const rightPane = useOptionalRightPanelState()
  const hasTool =
    topRightTool &&
    !rightPane?.presentationMaximized &&
    (showTopRightToolWhenPaneOpen || !rightPane?.presentationOpen)
  return (
    <div
      data-ui="chat.conversation-shell-top-bar"
      className="flex h-(--navbar-height) shrink-0 items-center gap-1 px-3"
    >
      <div className="flex min-w-0 flex-1 items-center">{children}</div>
      {hasTool && <div className="flex shrink-0 items-center gap-1">{topRightTool}</div>}
    </div>
  )
}

const LIST_WIDTH = 240
const LEAST_CENTER_WIDTH = 400
/** Less of a conversation is of no use to anybody. */
const SMALLEST_CENTER_WIDTH = 240

/**
 * In a narrow window the list gives way to the right pane. Who opens it again by hand keeps it, and in a very narrow one
 * the right pane gives way then.
 */
function useAutoCollapse(
  view: React.RefObject<HTMLDivElement | null>,
  isListOpen: boolean,
  onChange: ConversationShellProps['onPaneAutoCollapseChange'],
): void {
  const width = useElementWidth(view)
  const rightPane = useOptionalRightPanelState()
  const [rightWidth] = useRightPaneWidth()
  const rightPaneActions = useOptionalRightPanelActions()
  const isDocked = Boolean(rightPane?.presentationOpen && !rightPane.presentationMaximized)
  const needed = LEAST_CENTER_WIDTH + LIST_WIDTH + (isDocked ? rightWidth : 0)
  const isNarrow = width !== null && width < needed
  const told = useRef({ isNarrow: false, isDocked: false })
  useEffect(() => {
    const before = told.current
    told.current = { isNarrow, isDocked }
    // A list that was opened by hand is in the way again when the pane comes.
    if (before.isNarrow !== isNarrow || (isNarrow && isDocked && !before.isDocked)) onChange?.(isNarrow)
  }, [isNarrow, isDocked, onChange])

  const isTooNarrow = width !== null && width < SMALLEST_CENTER_WIDTH + LIST_WIDTH + LEAST_RIGHT_PANE_WIDTH
  const latest = useLatest(() => isDocked && isTooNarrow && rightPaneActions?.close())
  const wasListOpen = useRef(isListOpen)
  useEffect(() => {
    if (isListOpen && !wasListOpen.current) latest.current()
    wasListOpen.current = isListOpen
  }, [isListOpen, latest])
}
