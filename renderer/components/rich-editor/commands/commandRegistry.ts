import { foldText } from '@shared/utils/foldText'
import type { Editor } from '@tiptap/core'
import type { LucideIcon } from 'lucide-react'

import { compareNames } from '@renderer/i18n/formats'

export enum CommandCategory {
  TEXT = 'text',
  LISTS = 'lists',
  BLOCKS = 'blocks',
  MEDIA = 'media',
  STRUCTURE = 'structure',
  SPECIAL = 'special',
}

export type ToolbarGroup = 'formatting' | 'text' | 'blocks' | 'structure' | 'media' | 'history'

export interface EditorCommand {
  id: string
  title: string
  description?: string
  keywords: readonly string[]
  category: CommandCategory
  /** Without one there is no button. */
  toolbarGroup?: ToolbarGroup
  /** Decides on tooltip and state of the button. */
  formattingCommand?: string
  icon: LucideIcon
  handler: (editor: Editor) => void
}

/** What can be done with a note, for the menu behind "/" and for the toolbar. */
const commandRegistry = new Map<string, EditorCommand>()

export const registerCommand = (command: EditorCommand): void => void commandRegistry.set(command.id, command)
export const getAllCommands = (): EditorCommand[] => [...commandRegistry.values()]
export const getCommandsByGroup = (group: string): EditorCommand[] =>
  getAllCommands().filter(({ toolbarGroup }) => toolbarGroup === group)

/** The best matches first; without a query all, as they were registered. */
export function filterCommands({
  query = '',
  category,
}: { query?: string; category?: CommandCategory } = {}) {
  const commands = getAllCommands().filter((command) => !category || command.category === category)
  if (!query) return commands
  const term = foldText(query.trim())
  const rank = ({ title }: EditorCommand) => {
    const name = foldText(title)
    return name === term ? 0 : name.includes(term) ? 1 : 2
  }
  return commands
    .filter(({ title, description = '', keywords }) =>
      foldText([title, description, ...keywords].join(' ')).includes(term),
    )
    .toSorted((a, b) => rank(a) - rank(b) || compareNames(a.title, b.title))
}
