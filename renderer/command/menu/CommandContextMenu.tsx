import type { ReactElement } from 'react'

import { ContextMenu, ContextMenuContent, ContextMenuTrigger, UiDataSlot } from '@renderer/components/kit'

import { CommandMenuItems, type CommandMenuSource } from './CommandMenuItems'

interface CommandContextMenuProps extends CommandMenuSource {
  /** The element that is clicked. */
  children: ReactElement<{ 'data-ui'?: string }>
  onOpenChange?: (open: boolean) => void
  contentClassName?: string
}

/** The right-click menu of its child: the commands of a location and what the page adds. */
export function CommandContextMenu({
  children,
  onOpenChange,
  contentClassName,
  ...source
}: CommandContextMenuProps) {
  return (
    <ContextMenu onOpenChange={onOpenChange}>
      <ContextMenuTrigger asChild>
        <UiDataSlot>{children}</UiDataSlot>
      </ContextMenuTrigger>
      <ContextMenuContent className={contentClassName}>
        <CommandMenuItems family="context" {...source} />
      </ContextMenuContent>
    </ContextMenu>
  )
}
