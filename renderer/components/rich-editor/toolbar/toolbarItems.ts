import type { LucideIcon } from 'lucide-react'

import { type EditorCommand, getCommandsByGroup, type ToolbarGroup } from '../commands/commandRegistry'

const TOOLBAR_GROUP_ORDER: readonly ToolbarGroup[] = [
  'formatting',
  'text',
  'blocks',
  'structure',
  'media',
  'history',
]

type ToolbarItem =
  | { id: string; type: 'divider' }
  | { id: string; type: 'command'; command: string; icon: LucideIcon; handler: EditorCommand['handler'] }

export const getToolbarItems = (): ToolbarItem[] =>
  TOOLBAR_GROUP_ORDER.flatMap((group, index): ToolbarItem[] => {
    const commands = getCommandsByGroup(group).map(({ id, formattingCommand = id, icon, handler }) => ({
      id,
      type: 'command' as const,
      command: formattingCommand,
      icon,
      handler,
    }))
    if (commands.length === 0 || index === 0) return commands
    return [{ id: `divider-${index}`, type: 'divider' }, ...commands]
  })
