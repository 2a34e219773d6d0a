import { type ReactElement, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { CommandContextMenu, type CommandMenuExtraItem } from '@renderer/command'

import type { TabCapabilities } from './tabCapabilities'

export interface TabMenuActions {
  onMoveToFirst: () => void
  onTogglePin: () => void
  onDetach: () => void
  onClose: () => void
  onCloseOthers: () => void
  onCloseToRight: () => void
}

interface TabRightClickMenuProps extends TabMenuActions {
  isPinned: boolean
  capabilities: TabCapabilities
  children: ReactElement<{ 'data-ui'?: string }>
}

/** The menu of a tab; it leaves out what can't be done. */
export function TabRightClickMenu({ isPinned, capabilities, children, ...actions }: TabRightClickMenuProps) {
  const { t } = useTranslation()
  const [isOpen, setIsOpen] = useState(false)
  const item = (
    isOffered: boolean,
    id: string,
    label: string,
    onSelect: () => void,
  ): CommandMenuExtraItem[] => (isOffered ? [{ type: 'item', id, label, onSelect }] : [])
  const { reorder, togglePin, detach, close, closeOthers, closeToRight, menu } = capabilities
  const items: CommandMenuExtraItem[] = [
    ...item(reorder, 'tab.move-to-first', t('tab.move_to_first'), actions.onMoveToFirst),
    ...item(togglePin, 'tab.pin', t(isPinned ? 'tab.unpin' : 'tab.pin'), actions.onTogglePin),
    ...item(detach, 'tab.open-in-new-window', t('tab.open_in_new_window'), actions.onDetach),
    ...(close ? [{ type: 'separator' } as const] : []),
    ...item(close, 'tab.close', t('tab.close'), actions.onClose),
    ...item(closeOthers, 'tab.close-others', t('tab.close_others'), actions.onCloseOthers),
    ...item(closeToRight, 'tab.close-to-right', t('tab.close_to_right'), actions.onCloseToRight),
  ]
  if (!menu || items.length === 0) return children
  return (
    <CommandContextMenu
      location="webcontents.context"
      extraItems={items}
      contentClassName="min-w-[130px]"
      onOpenChange={setIsOpen}
    >
      {/* Keeps the tab lit while its menu is open. */}
      <div data-menu-open={isOpen || undefined} className="group/menu contents">
        {children}
      </div>
    </CommandContextMenu>
  )
}
