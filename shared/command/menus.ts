import type { CommandId } from './commands'
import { type CommandContext, type ContextExpr, evaluateContextExpr } from './contextExpr'

/** Menus to which commands add themselves; pages and the main process add further items of their own. */
export type MenuLocation = 'webcontents.context' | 'chat.message.context' | 'tray' | 'application.menu'

export interface MenuContribution {
  command: CommandId
  location: MenuLocation
  /** Groups are in alphabetical order, with a separator between them. */
  group: string
  order: number
  when?: ContextExpr
}

const menuContributions: readonly MenuContribution[] = [
  { location: 'chat.message.context', command: 'chat.message.copy_last', group: '1_copy', order: 10 },
  { location: 'chat.message.context', command: 'chat.message.search', group: '2_find', order: 10 },

  {
    location: 'tray',
    command: 'quick_assistant.toggle',
    group: '1_window',
    order: 20,
    when: { type: 'key', key: 'feature.quick_assistant.enabled' },
  },
  { location: 'tray', command: 'selection.toggle', group: '2_selection', order: 10 },

  { location: 'application.menu', command: 'app.settings.open', group: '1_application', order: 10 },
  { location: 'application.menu', command: 'app.zoom.reset', group: '2_view', order: 10 },
  { location: 'application.menu', command: 'app.zoom.in', group: '2_view', order: 20 },
  { location: 'application.menu', command: 'app.zoom.out', group: '2_view', order: 30 },
]

// ---- menus with labels and states, for display ----------------------------------------------------------

/** What a menu shows of a command. */
interface MenuCommandState {
  label: string
  enabled: boolean
  /** Present: the item has a check mark. */
  checked?: boolean
  destructive?: boolean
  iconKey?: string
  shortcutLabel?: string
  accelerator?: string
}

export interface CommandItem extends MenuCommandState {
  type: 'command'
  command: CommandId
  /** Empty when the command has no shortcut. */
  shortcutLabel: string
}

export type ResolvedMenuItem =
  | { type: 'separator' }
  | CommandItem
  | { type: 'submenu'; label: string; enabled: boolean; iconKey?: string; children: ResolvedMenuItem[] }

export interface ResolvedMenu {
  location: MenuLocation
  items: ResolvedMenuItem[]
}

interface MenuCircumstances {
  location: MenuLocation
  context: CommandContext
  getCommandState(command: CommandId): MenuCommandState
}

export function resolveContributions(
  contributions: readonly MenuContribution[],
  { location, context, getCommandState }: MenuCircumstances,
): ResolvedMenu {
  const shown = contributions
    .filter((entry) => entry.location === location && evaluateContextExpr(entry.when, context))
    .toSorted(
      (a, b) => a.group.localeCompare(b.group) || a.order - b.order || a.command.localeCompare(b.command),
    )
  const items = shown.flatMap(({ command, group }, index): ResolvedMenuItem[] => {
    const state = getCommandState(command)
    const item: CommandItem = { ...state, type: 'command', command, shortcutLabel: state.shortcutLabel ?? '' }
    const isNewGroup = index > 0 && shown[index - 1]!.group !== group
    return isNewGroup ? [{ type: 'separator' }, item] : [item]
  })
  return { location, items }
}

export const resolveMenu = (circumstances: MenuCircumstances): ResolvedMenu =>
  resolveContributions(menuContributions, circumstances)
