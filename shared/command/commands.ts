import { type ContextExpr, parseContextExpr } from './contextExpr'
import type { ShortcutBinding } from './shortcutKeys'

/**
 * Commands: actions that menus, shortcuts and buttons run by id. The side that can run a command registers its handler:
 * the command service of the main process, or the page that is open.
 *
 * A command appears in the shortcut settings as soon as there is a preference "shortcut." followed by its id.
 */
const commands = {
  'app.window.show': { category: 'general', scope: 'global' },
  'quick_assistant.toggle': {
    category: 'tools',
    scope: 'global',
    enablement: 'feature.quick_assistant.enabled',
  },
  /** Never disabled: it is also the way to switch the selection assistant on. */
  'selection.toggle': { category: 'tools', scope: 'global' },
  'selection.capture_text': { category: 'tools', scope: 'global', enablement: 'feature.selection.enabled' },
  'app.settings.open': { category: 'general', scope: 'window' },
  'app.zoom.in': {
    category: 'general',
    scope: 'window',
    additionalBindings: [
      ['CommandOrControl', 'Shift', '='],
      ['CommandOrControl', 'numadd'],
    ],
  },
  'app.zoom.out': {
    category: 'general',
    scope: 'window',
    additionalBindings: [['CommandOrControl', 'numsub']],
  },
  'app.zoom.reset': { category: 'general', scope: 'window' },
  'app.fullscreen.exit': { category: 'general', scope: 'window' },
  'app.sidebar.toggle': { category: 'general', scope: 'page' },
  'app.search': { category: 'general', scope: 'window' },
  'topic.create': { category: 'chat', scope: 'page' },
  'topic.rename': { category: 'chat', scope: 'page' },
  'topic.sidebar.toggle': { category: 'chat', scope: 'page' },
  'chat.message.copy_last': { category: 'chat', scope: 'page' },
  'chat.message.search': {
    category: 'chat',
    scope: 'page',
    titleKey: 'chat.message.search.placeholder',
  },
  'chat.model.select': { category: 'chat', scope: 'page' },
  'notes.print': { category: 'tools', scope: 'page' },
} satisfies Record<string, CommandRow>

export type CommandId = keyof typeof commands

/**
 * Commands that the main process runs, also when the key was pressed in a page. The service that does the work
 * registers its handler with `CommandService`.
 */
export const mainProcessCommands = [
  'app.window.show',
  'app.settings.open',
  'app.zoom.in',
  'app.zoom.out',
  'app.zoom.reset',
  'selection.toggle',
  'selection.capture_text',
  'quick_assistant.toggle',
] as const satisfies CommandId[]
export type MainProcessCommand = (typeof mainProcessCommands)[number]

/**
 * Where a shortcut works: everywhere in the system, in a window that has the focus, or only while the page that
 * registered the handler is the active tab.
 */
export type CommandScope = 'global' | 'window' | 'page'

export type CommandCategory = 'general' | 'chat' | 'tools'

interface CommandRow {
  category: CommandCategory
  scope: CommandScope
  enablement?: string
  /** Further key combinations that trigger the command while its own shortcut is enabled. */
  additionalBindings?: ShortcutBinding[]
  titleKey?: string
}

export interface CommandDefinition {
  id: CommandId
  titleKey: string
  categoryKey: string
  iconKey?: string
  scope: CommandScope
  /** Absent: always enabled. */
  enablement?: ContextExpr
}

/** All commands, in the order that decides when two have the same shortcut: the first wins. */
export const commandRows = Object.entries(commands) as [CommandId, CommandRow][]

const CATEGORY_KEY = 'settings.shortcuts.groups.'

const definitions: ReadonlyMap<string, CommandDefinition> = new Map(
  commandRows.map(([id, { category, scope, enablement, titleKey }]) => [
    id,
    {
      id,
      scope,
      titleKey: titleKey ?? `settings.shortcuts.commands.${id.replaceAll('.', '_')}`,
      categoryKey: CATEGORY_KEY + category,
      enablement: enablement === undefined ? undefined : parseContextExpr(enablement),
    },
  ]),
)

export const findCommandDefinition = (id: string): CommandDefinition | undefined => definitions.get(id)

/** The group of the shortcut settings that shows a command's category. */
export const commandCategoryToSettingsGroup = (categoryKey: string): CommandCategory =>
  categoryKey.slice(CATEGORY_KEY.length) as CommandCategory
