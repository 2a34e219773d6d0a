import { useTranslation } from 'react-i18next'

import { CommandTooltip } from '@renderer/command'
import { usePreference } from '@renderer/hooks/usePreference'

import {
  NavbarIcon,
  type NavbarIconProps,
  SidebarCollapseIcon,
  SidebarExpandIcon,
  type TooltipPlacement,
} from '../kit'

interface ToggleProps extends NavbarIconProps {
  /** For a page that keeps it; absent: the preference says whether the list is shown. */
  sidebarOpen?: boolean
  onSidebarToggle?: () => void
  tooltipDelay?: number
  tooltipPlacement?: TooltipPlacement
}

/** Shows and hides the list beside a conversation. */
export function ConversationSidebarToggleButton({
  sidebarOpen,
  onSidebarToggle,
  tooltipDelay = 800,
  tooltipPlacement,
  ...rest
}: ToggleProps) {
  const { t } = useTranslation()
  const [isShown, setIsShown] = usePreference('topic.tab.show')
  const isOpen = sidebarOpen ?? isShown
  const label = isOpen ? t('navbar.hide_sidebar') : t('navbar.show_sidebar')
  const Glyph = isOpen ? SidebarCollapseIcon : SidebarExpandIcon
  return (
    <CommandTooltip
      command="app.sidebar.toggle"
      label={label}
      delay={tooltipDelay}
      placement={tooltipPlacement}
    >
      <NavbarIcon
        tone="conversation"
        aria-label={label}
        aria-expanded={isOpen}
        {...rest}
        onClick={(event) => {
          rest.onClick?.(event)
          if (onSidebarToggle) onSidebarToggle()
          // The setter has told of a failure in the log, and the list shows what is stored.
          else setIsShown(!isOpen).catch(() => {})
        }}
      >
        <Glyph size={18} />
      </NavbarIcon>
    </CommandTooltip>
  )
}
