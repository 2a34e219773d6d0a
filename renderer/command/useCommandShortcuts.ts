import {
  buildNextPreference,
  type CommandCategory,
  commandCategoryToSettingsGroup,
  type CommandId,
  evaluateContextExpr,
  findCommandDefinition,
  isPlatformSupported,
  mainProcessCommands,
  type KeybindingRule,
  REGISTERED_KEYBINDINGS,
  resolveCommandShortcutPreference,
  shortcutPreferenceKeyMap,
  type ShortcutPreference,
  type ShortcutPreferenceKey,
  type StoredShortcuts,
} from '@shared/command'
import { useCallback, useMemo } from 'react'
import { useTranslation } from 'react-i18next'

import { platform } from '@renderer/components/kit'
import { useLatest } from '@renderer/hooks/useLatest'
import { useMultiplePreferences } from '@renderer/hooks/usePreference'

import { useCommandContextReader } from './CommandProvider'

export interface CommandShortcut {
  command: CommandId
  key: ShortcutPreferenceKey
  label: string
  group: CommandCategory
  keybinding: KeybindingRule
  /** Off whenever there is no binding. */
  preference: ShortcutPreference
  defaultPreference: ShortcutPreference
}

/** The shortcuts that the user can change here and now, and the way to do it. */
export function useCommandShortcuts() {
  const { t } = useTranslation()
  const context = useCommandContextReader()
  const [preferences, storePreferences] = useMultiplePreferences(
    shortcutPreferenceKeyMap as Record<string, ShortcutPreferenceKey>,
  )

  const shortcuts = useMemo(
    () =>
      REGISTERED_KEYBINDINGS.flatMap((rule): CommandShortcut[] => {
        const { command, preferenceKey: key, defaultPreference } = rule
        const definition = findCommandDefinition(command)
        const preference = resolveCommandShortcutPreference(command, preferences[command])
        const isAvailable =
          (!rule.global || mainProcessCommands.some((other) => other === command)) &&
          isPlatformSupported(rule.supportedPlatforms, platform) &&
          evaluateContextExpr(definition?.enablement, context) &&
          evaluateContextExpr(rule.when, context)
        if (!definition || !preference || !isAvailable) return []
        const enabled = preference.enabled && preference.binding.length > 0
        return [
          {
            command,
            key,
            label: t(definition.titleKey),
            group: commandCategoryToSettingsGroup(definition.categoryKey),
            keybinding: rule,
            preference: { ...preference, enabled },
            defaultPreference,
          },
        ]
      }),
    [context, preferences, t],
  )

  const latest = useLatest<StoredShortcuts>(preferences)
  const updatePreference = useCallback(
    async (key: ShortcutPreferenceKey, patch: Partial<ShortcutPreference>) => {
      const command = REGISTERED_KEYBINDINGS.find((rule) => rule.preferenceKey === key)?.command
      if (!command) return
      const stored = latest.current[command]
      const effective = resolveCommandShortcutPreference(command, stored)
      if (effective) await storePreferences({ [command]: buildNextPreference(effective, stored, patch) })
    },
    [latest, storePreferences],
  )
  return { shortcuts, updatePreference }
}
