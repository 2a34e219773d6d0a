/** Pages name commands instead of wiring menus, tooltips and shortcuts by hand; `shared/command` lists them. */
export {
  CommandContextKeyProvider,
  CommandProvider,
  useCommandContextKey,
  useCommandContextReader,
  useCommandHandler,
  useCommandRuntime,
} from './CommandProvider'
export { CommandHint, CommandTooltip } from './CommandTooltip'
export { CommandContextMenu } from './menu/CommandContextMenu'
export { CommandPopupMenu } from './menu/CommandPopupMenu'
export { MoreMenu } from './menu/MoreMenu'
export type { CommandMenuExtraItem } from './menu/extraItems'
export {
  CommandContextMenuExtraItemView,
  CommandDropdownExtraItemView,
  CommandDropdownMenuItemView,
  CommandMenuItemView,
} from './menu/itemViews'
export { usePrintedKeys } from './printedKeys'
export { useCommandShortcutPreferences, useResolvedCommand, useResolvedCommandMenu } from './resolvedCommands'
export { type CommandShortcut, useCommandShortcuts } from './useCommandShortcuts'
