import { type ReactElement, useCallback, useState } from 'react'

import {
  DropdownMenu,
  DropdownMenuContent,
  type DropdownMenuContentProps,
  DropdownMenuTrigger,
  UiDataSlot,
  useCloseBeforeAction,
} from '@renderer/components/kit'

import { CommandMenuItems, type CommandMenuSource } from './CommandMenuItems'

interface CommandPopupMenuProps
  extends CommandMenuSource, Pick<DropdownMenuContentProps, 'align' | 'side' | 'sideOffset'> {
  /** The button. */
  children: ReactElement<{ 'data-ui'?: string }>
  onOpenChange?: (open: boolean) => void
  contentClassName?: string
  /** For actions that open something or move the focus. */
  deferActionsUntilClosed?: boolean
}

/** The menu of a button: the commands of a location and what the page adds. */
export function CommandPopupMenu({
  children,
  onOpenChange,
  contentClassName,
  deferActionsUntilClosed = false,
  align,
  side,
  sideOffset,
  ...source
}: CommandPopupMenuProps) {
  const [isOpen, setIsOpen] = useState(false)
  const changeOpen = useCallback(
    (open: boolean) => {
      setIsOpen(open)
      onOpenChange?.(open)
    },
    [onOpenChange],
  )
  const closeFirst = useCloseBeforeAction(changeOpen)
  return (
    <DropdownMenu open={isOpen} onOpenChange={changeOpen}>
      <DropdownMenuTrigger asChild>
        <UiDataSlot>{children}</UiDataSlot>
      </DropdownMenuTrigger>
      <DropdownMenuContent align={align} side={side} sideOffset={sideOffset} className={contentClassName}>
        <CommandMenuItems
          family="dropdown"
          onSelectItem={deferActionsUntilClosed ? closeFirst : undefined}
          {...source}
        />
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
