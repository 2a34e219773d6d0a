import type { CommandId, ResolvedMenuItem } from '@shared/command'
import type { ReactNode } from 'react'

import {
  ContextMenuCheckboxItem,
  ContextMenuItem,
  ContextMenuItemContent,
  ContextMenuSeparator,
  ContextMenuSub,
  ContextMenuSubContent,
  ContextMenuSubTrigger,
  DropdownMenuCheckboxItem,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
  ScrollArea,
  Tooltip,
} from '@renderer/components/kit'

import type { CommandMenuExtraItem } from './extraItems'

/** The menus of a right click and those of a button have parts of their own, alike in form. */
const contextParts = {
  Item: ContextMenuItem,
  CheckboxItem: ContextMenuCheckboxItem,
  Separator: ContextMenuSeparator,
  Sub: ContextMenuSub,
  SubTrigger: ContextMenuSubTrigger,
  SubContent: ContextMenuSubContent,
}
const dropdownParts = {
  Item: DropdownMenuItem,
  CheckboxItem: DropdownMenuCheckboxItem,
  Separator: DropdownMenuSeparator,
  Sub: DropdownMenuSub,
  SubTrigger: DropdownMenuSubTrigger,
  SubContent: DropdownMenuSubContent,
}
export const menuParts = { context: contextParts, dropdown: dropdownParts }
type Parts = typeof contextParts | typeof dropdownParts

type SelectItem = (action: () => void) => void

interface ResolvedItemProps {
  item: ResolvedMenuItem
  onExecute: (command: CommandId) => void
  /** Runs the chosen action in place of the menu, for instance once it has closed. */
  onSelectItem?: SelectItem
  renderIcon?: (iconKey: string) => ReactNode
}

function ResolvedItem({ parts, item, ...rest }: ResolvedItemProps & { parts: Parts }) {
  const { onExecute, onSelectItem = runAtOnce, renderIcon } = rest
  if (item.type === 'separator') return <parts.Separator />

  const icon = item.iconKey && renderIcon?.(item.iconKey)
  if (item.type === 'submenu') {
    return (
      <parts.Sub>
        <parts.SubTrigger disabled={!item.enabled}>
          <ContextMenuItemContent icon={icon}>{item.label}</ContextMenuItemContent>
        </parts.SubTrigger>
        <parts.SubContent>
          {item.children.map((child, index) => (
            <ResolvedItem key={`${child.type}-${index}`} parts={parts} item={child} {...rest} />
          ))}
        </parts.SubContent>
      </parts.Sub>
    )
  }

  const { command, label, enabled, checked, destructive, shortcutLabel } = item
  return (
    <ActionItem
      parts={parts}
      disabled={!enabled}
      checked={checked}
      destructive={destructive}
      onSelect={() => onSelectItem(() => onExecute(command))}
    >
      <ContextMenuItemContent icon={icon} shortcut={shortcutLabel}>
        {label}
      </ContextMenuItemContent>
    </ActionItem>
  )
}

interface ActionItemProps {
  parts: Parts
  disabled: boolean
  checked?: boolean
  destructive?: boolean
  onSelect: () => void
  children: ReactNode
}

function ActionItem({ parts, checked, destructive, ...rest }: ActionItemProps) {
  return checked === undefined ? (
    <parts.Item variant={destructive ? 'destructive' : 'default'} {...rest} />
  ) : (
    <parts.CheckboxItem checked={checked} {...rest} />
  )
}

interface ExtraItemProps {
  item: CommandMenuExtraItem
  onSelectItem?: SelectItem
}

function ExtraItem({ parts, item, onSelectItem = runAtOnce }: ExtraItemProps & { parts: Parts }) {
  if (item.type === 'separator') return <parts.Separator />

  const { label, icon, description } = item
  const isDisabled = item.enabled === false
  const view =
    item.type === 'submenu' ? (
      <parts.Sub>
        <parts.SubTrigger disabled={isDisabled}>
          <ContextMenuItemContent icon={icon}>{label}</ContextMenuItemContent>
        </parts.SubTrigger>
        <parts.SubContent>
          <ScrollArea className="max-h-80">
            {item.children.map((child, index) => (
              <ExtraItem
                key={child.type === 'separator' ? `separator-${index}` : child.id}
                parts={parts}
                item={child}
                onSelectItem={onSelectItem}
              />
            ))}
          </ScrollArea>
        </parts.SubContent>
      </parts.Sub>
    ) : (
      <ActionItem
        parts={parts}
        disabled={isDisabled}
        checked={item.checked}
        destructive={item.destructive}
        onSelect={() => onSelectItem(item.onSelect)}
      >
        <ContextMenuItemContent icon={icon} badge={item.badge} shortcut={item.shortcutLabel}>
          {label}
        </ContextMenuItemContent>
      </ActionItem>
    )
  return description ? (
    <Tooltip content={description} placement="right" sideOffset={4} fullWidthTrigger>
      {view}
    </Tooltip>
  ) : (
    view
  )
}

const runAtOnce: SelectItem = (action) => action()

export const CommandMenuItemView = (props: ResolvedItemProps) => (
  <ResolvedItem parts={contextParts} {...props} />
)
export const CommandDropdownMenuItemView = (props: ResolvedItemProps) => (
  <ResolvedItem parts={dropdownParts} {...props} />
)
export const CommandContextMenuExtraItemView = (props: ExtraItemProps) => (
  <ExtraItem parts={contextParts} {...props} />
)
export const CommandDropdownExtraItemView = (props: ExtraItemProps) => (
  <ExtraItem parts={dropdownParts} {...props} />
)
