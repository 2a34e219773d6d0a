import { type ComponentProps, type MouseEvent, type ReactNode } from 'react'

import { NavbarIcon, Tooltip } from '@renderer/components/kit'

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
