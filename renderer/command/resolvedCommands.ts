import {
  type CommandContext,
  type CommandDefinition,
  type CommandId,
  evaluateContextExpr,
  findCommandDefinition,
  findKeybindingRule,
  getCommandShortcutLabel,
  type MenuLocation,
  type PrintedKeys,
  resolveCommandKeybinding,
  type ResolvedMenu,
  resolveMenu,
  shortcutPreferenceKeyMap,
  type StoredShortcut,
  type StoredShortcuts,
} from '@shared/command'
import { useCallback, useMemo, useSyncExternalStore } from 'react'
import { useTranslation } from 'react-i18next'

import { isMac, platform } from '@renderer/components/kit'
import { useMultiplePreferences } from '@renderer/hooks/usePreference'

import { useCommandContextReader, useCommandRuntime } from './CommandProvider'
import { usePrintedKeys } from './printedKeys'

/** What a page shows of a command. */
interface CommandDisplayState {
  label: string
  enabled: boolean
  iconKey?: string
  /** Absent when the command has no shortcut. */
  shortcutLabel?: string
}

interface ResolvedCommand extends CommandDisplayState {
  id: string
  execute: () => void
}

interface Circumstances {
  definition?: CommandDefinition
  preference: StoredShortcut
  context: CommandContext
  hasHandler: (command: string) => boolean
  t: (key: string) => string
  isMac: boolean
  platform?: string
  printedKeys: PrintedKeys
}

function resolveCommandDisplayState(
  command: string,
  { definition, preference, context, hasHandler, t, ...system }: Circumstances,
): CommandDisplayState {
  return {
    label: definition ? t(definition.titleKey) : command,
    enabled:
      definition !== undefined && hasHandler(command) && evaluateContextExpr(definition.enablement, context),
    iconKey: definition?.iconKey,
    shortcutLabel: getCommandShortcutLabel(command, preference, { context, ...system }),
  }
}

/** A command as a button needs it: its name, whether it can run now, its shortcut, and the way to run it. */
export function useResolvedCommand(command: CommandId): ResolvedCommand {
  const { t } = useTranslation()
  const runtime = useCommandRuntime()
  const context = useCommandContextReader()
  const hasHandler = useSyncExternalStore(runtime.subscribe, () => runtime.hasHandler(command))
  const preferenceKey = findKeybindingRule(command)?.preferenceKey
  const [{ preference }] = useMultiplePreferences(preferenceKey ? { preference: preferenceKey } : {}) as [
    { preference?: StoredShortcut },
    unknown,
  ]
  const printedKeys = usePrintedKeys()
  const execute = useCallback(() => runtime.execute(command), [runtime, command])
  return useMemo(() => {
    const definition = findCommandDefinition(command)
    const circumstances = { definition, preference, context, t, isMac, platform, printedKeys }
    const state = resolveCommandDisplayState(command, { ...circumstances, hasHandler: () => hasHandler })
    return { id: command, ...state, execute }
  }, [command, preference, context, t, hasHandler, printedKeys, execute])
}

/** The shortcut that each command has now. */
export function useCommandShortcutPreferences(): StoredShortcuts {
  const [preferences] = useMultiplePreferences(
    shortcutPreferenceKeyMap as Record<string, 'shortcut.app.search'>,
  )
  return preferences
}

/** The commands that have added themselves to a menu. */
export function useResolvedCommandMenu(location: MenuLocation): ResolvedMenu {
  const { t } = useTranslation()
  const runtime = useCommandRuntime()
  const context = useCommandContextReader()
  const preferences = useCommandShortcutPreferences()
  const printedKeys = usePrintedKeys()
  return useMemo(() => {
    const getCommandState = (command: CommandId) => {
      const preference = preferences[command]
      const definition = findCommandDefinition(command)
      const hasHandler = (id: string) => runtime.hasHandler(id)
      const circumstances = { definition, preference, context, hasHandler, t, isMac, platform, printedKeys }
      return {
        ...resolveCommandDisplayState(command, circumstances),
        accelerator: resolveCommandKeybinding({ command, preference, context, platform })?.accelerator,
      }
    }
    return resolveMenu({ location, context, getCommandState })
  }, [location, context, preferences, runtime, printedKeys, t])
}
