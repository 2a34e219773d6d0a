import type { MenuLocation } from '@shared/command'
import { useState } from 'react'

import { useCommandRuntime } from '../CommandProvider'
import { useResolvedCommandMenu } from '../resolvedCommands'
import type { CommandMenuExtraItem } from './extraItems'
import {
  CommandContextMenuExtraItemView,
  CommandDropdownExtraItemView,
  CommandDropdownMenuItemView,
  CommandMenuItemView,
  menuParts,
} from './itemViews'

export interface CommandMenuSource {
  location: MenuLocation
  extraItems?: readonly CommandMenuExtraItem[]
  /** Asked when the menu opens, for items that depend on the moment, such as the selected text. */
  getExtraItems?: () => readonly CommandMenuExtraItem[]
}

const itemViews = {
  context: { Command: CommandMenuItemView, Extra: CommandContextMenuExtraItemView },
  dropdown: { Command: CommandDropdownMenuItemView, Extra: CommandDropdownExtraItemView },
}

interface CommandMenuItemsProps extends CommandMenuSource {
  family: keyof typeof itemViews
  onSelectItem?: (action: () => void) => void
}

/** The content of an open menu: what the page offers for this very thing, then the commands of its location. */
export function CommandMenuItems({
  family,
  location,
  extraItems,
  getExtraItems,
  onSelectItem,
}: CommandMenuItemsProps) {
  const runtime = useCommandRuntime()
  const { items } = useResolvedCommandMenu(location)
  const [computed] = useState(() => getExtraItems?.())
  const extras = computed ?? extraItems ?? []
  const { Command, Extra } = itemViews[family]
  const { Separator } = menuParts[family]
  return (
    <>
      {extras.map((item, index) => (
        <Extra
          key={item.type === 'separator' ? `separator-${index}` : item.id}
          item={item}
          onSelectItem={onSelectItem}
        />
      ))}
      {items.length > 0 && extras.length > 0 && <Separator />}
      {items.map((item, index) => (
        <Command
          key={`${item.type}-${index}`}
          item={item}
          onExecute={runtime.execute}
          onSelectItem={onSelectItem}
        />
      ))}
    </>
  )
}
