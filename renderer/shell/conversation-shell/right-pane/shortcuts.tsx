import { ListIcon } from 'lucide-react'
import { type ComponentProps, type MouseEvent, type ReactNode, useEffect, useRef } from 'react'

import { Button, NavbarIcon, Tooltip } from '@renderer/components/kit'

import { useRightPanelActions, useRightPanelState } from './RightPanelProvider'

/** The panel with the conversations, in the layout that has them at the right. */
export const RESOURCE_PANE_TAB = 'resources'

function usePanelButton(panelId: string) {
  const { isActive, presentationMaximized } = useRightPanelState()
  const { canOpen, close, tryOpen } = useRightPanelActions()
  const isShown = isActive(panelId)
  return {
    isOffered: canOpen(panelId) && !presentationMaximized,
    isShown,
    toggle: () => (isShown ? close() : void tryOpen(panelId, { userInitiated: true })),
  }
}

interface RightPanelShortcutProps extends Omit<ComponentProps<typeof NavbarIcon>, 'children'> {
  tab: string
  label: string
  icon: ReactNode
  /** False: none. */
  tooltip?: string | false
}

/** Shows and hides one panel, from the top bar. */
export function RightPanelShortcut({
  tab,
  label,
  icon,
  tooltip = label,
  onClick,
  ...rest
}: RightPanelShortcutProps) {
  const { isOffered, isShown, toggle } = usePanelButton(tab)
  if (!isOffered) return null
  const press = (event: MouseEvent<HTMLButtonElement>) => {
    onClick?.(event)
    if (!event.defaultPrevented) toggle()
  }
  const button = (
    <NavbarIcon
      tone="conversation"
      active={isShown}
      aria-label={label}
      aria-pressed={isShown}
      {...rest}
      onClick={press}
    >
      {icon}
    </NavbarIcon>
  )
  if (tooltip === false) return button
  return (
    <Tooltip content={tooltip} delay={800}>
      {button}
    </Tooltip>
  )
}

/** Shows the list when it is asked to show one entry that its filters hide. */
export function ResourcePaneLocateOpener({
  revealRequest,
}: {
  revealRequest?: { requestId: number; clearFilters?: boolean }
}) {
  const { tryOpen } = useRightPanelActions()
  const served = useRef<number>(undefined)
  useEffect(() => {
    if (!revealRequest?.clearFilters || served.current === revealRequest.requestId) return
    if (tryOpen(RESOURCE_PANE_TAB)) served.current = revealRequest.requestId
  }, [revealRequest, tryOpen])
  return null
}

export function ResourcePaneCountButton({ label, count }: { label: string; count: number }) {
  const { isOffered, isShown, toggle } = usePanelButton(RESOURCE_PANE_TAB)
  if (!isOffered) return null
  const name = `${label} ${count}`
  return (
    <Tooltip content={name} delay={800}>
      <Button
        size="sm"
        variant={isShown ? 'secondary' : 'ghost'}
        className="rounded-full"
        aria-label={name}
        aria-pressed={isShown}
        onClick={toggle}
      >
        <ListIcon aria-hidden />
        {label}
        <span className="text-muted-foreground tabular-nums">{count}</span>
      </Button>
    </Tooltip>
  )
}
