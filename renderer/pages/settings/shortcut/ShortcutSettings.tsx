import {
  type CommandCategory,
  findCommandDefinition,
  findKeybindingConflicts,
  getAllShortcutDefaultPreferences,
  shortcutBindingMatches,
  type ShortcutPreference,
} from '@shared/command'
import { BotIcon, KeyboardIcon, MessageSquareIcon, SlidersHorizontalIcon } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { type CommandShortcut, useCommandShortcutPreferences, useCommandShortcuts } from '@renderer/command'
import { Button, platform, popup, Switch, toast } from '@renderer/components/kit'
import { SettingGroup, SettingsContentColumn } from '@renderer/components/settings'
import { useSharedCacheValue } from '@renderer/hooks/useCache'
import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'
import { preferenceService } from '@renderer/services/PreferenceService'
import { tellFailure, telling } from '@renderer/services/tellFailure'
import type { RouteSearch } from '@renderer/shell/tabs/routes'
import { useRouteSearch, useTabNavigate } from '@renderer/shell/tabs/useRoute'

import { ShortcutGroupFilterMenu } from './ShortcutGroupFilterMenu'
import { ShortcutRow } from './ShortcutRow'

const logger = loggerService.withContext('ShortcutSettings')

const groupIcons: Record<CommandCategory, typeof KeyboardIcon> = {
  general: SlidersHorizontalIcon,
  chat: MessageSquareIcon,
  tools: BotIcon,
}
const categories = Object.keys(groupIcons) as CommandCategory[]

/** Tabs have the keys that they have in every browser, and texts those of every program. */
const USUAL_KEYS = [
  { binding: ['CommandOrControl', 'T'], titleKey: 'tab.new' },
  { binding: ['CommandOrControl', 'W'], titleKey: 'tab.close' },
  { binding: ['Ctrl', 'Tab'], titleKey: 'tab.next' },
  { binding: ['Ctrl', 'Shift', 'Tab'], titleKey: 'tab.previous' },
  { binding: ['CommandOrControl', 'C'], titleKey: 'common.copy' },
  { binding: ['CommandOrControl', 'X'], titleKey: 'common.cut' },
  { binding: ['CommandOrControl', 'V'], titleKey: 'common.paste' },
  { binding: ['CommandOrControl', 'A'], titleKey: 'files.select_all' },
  { binding: ['CommandOrControl', 'Z'], titleKey: 'richEditor.toolbar.undo' },
  { binding: ['CommandOrControl', 'Shift', 'Z'], titleKey: 'richEditor.toolbar.redo' },
  { binding: ['CommandOrControl', 'Y'], titleKey: 'richEditor.toolbar.redo' },
]

const readCommand = ({ command }: RouteSearch) => (typeof command === 'string' ? command : undefined)

/** The keys of every command. They count at once, in all windows. An address may name one whose keys to change. */
export function ShortcutSettings() {
  const { t } = useTranslation()
  const named = useRouteSearch(readCommand)
  const navigate = useTabNavigate()
  const { shortcuts, updatePreference } = useCommandShortcuts()
  const preferences = useCommandShortcutPreferences()
  const states = useSharedCacheValue('shortcut.global_states')
  const [activeGroup, setActiveGroup] = useState<CommandCategory | 'all'>('all')
  const [recorded, setRecorded] = useState<string>()
  useFreeKeys(shortcuts.some(({ command }) => command === recorded))
  if (named && recorded !== named) {
    setActiveGroup('all')
    setRecorded(named)
  }
  useEffect(() => {
    if (named) navigate('/settings/shortcut', { replace: true })
  }, [named, navigate])

  const findConflictLabel = (command: string, preference: ShortcutPreference, all = preferences) => {
    const usual = USUAL_KEYS.find(({ binding }) =>
      shortcutBindingMatches(preference.binding, binding, platform),
    )
    if (usual && preference.enabled) return t(usual.titleKey)
    const [conflict] = findKeybindingConflicts({ command, preference, preferences: all, platform })
    return conflict && t(findCommandDefinition(conflict.conflictingCommand)!.titleKey)
  }
  const storeOne = async ({ key }: CommandShortcut, patch: Partial<ShortcutPreference>) => {
    return telling(() => updatePreference(key, patch), 'settings.shortcuts.save_failed')()
  }
  const resetAll = async () => {
    const title = t('settings.shortcuts.reset_defaults_confirm')
    if (!(await popup.confirm({ title, centered: true }))) return
    try {
      await preferenceService.setMultiple(getAllShortcutDefaultPreferences())
    } catch (error) {
      tellFailure(
        error,
        'settings.shortcuts.reset_defaults_failed',
        'Failed to reset all shortcuts to defaults',
      )
    }
  }

  const inGroup = (group: CommandCategory) => shortcuts.filter((shortcut) => shortcut.group === group)
  const shown = categories.filter((group) => activeGroup === 'all' || group === activeGroup)
  const bound = shown.flatMap(inGroup).filter(({ preference }) => preference.binding.length > 0)

  const toggleShown = async (enabled: boolean) => {
    const changed = bound.map(({ command, key, preference }) => ({
      command,
      key,
      preference: { ...preference, enabled },
    }))
    if (!changed.length) return
    const next = {
      ...preferences,
      ...Object.fromEntries(changed.map(({ command, preference }) => [command, preference])),
    }
    const [conflict] = changed.flatMap(
      ({ command, preference }) => findConflictLabel(command, preference, next) ?? [],
    )
    if (conflict) return void toast.error(t('settings.shortcuts.conflict', { name: conflict }))
    try {
      const updates = Object.fromEntries(changed.map(({ key, preference }) => [key, preference]))
      await preferenceService.setMultiple(updates)
    } catch (error) {
      tellFailure(
        error,
        'settings.shortcuts.save_failed',
        `Failed to toggle shortcuts for group ${activeGroup}`,
      )
    }
  }

  const groups = categories.map((key) => {
    const Glyph = groupIcons[key]
    const icon = <Glyph aria-hidden size={16} />
    return { key, label: t(`settings.shortcuts.groups.${key}`), icon, count: inGroup(key).length }
  })
  const all = {
    key: 'all' as const,
    label: t('settings.shortcuts.groups.all'),
    icon: <KeyboardIcon aria-hidden size={16} />,
    count: shortcuts.length,
  }
  const actions = (
    <>
      <ShortcutGroupFilterMenu
        groups={[all, ...groups.filter(({ count }) => count > 0)]}
        activeGroup={activeGroup}
        onSelect={setActiveGroup}
      />
      <Button size="sm" variant="outline" onClick={() => void resetAll()}>
        {t('settings.shortcuts.reset_all')}
      </Button>
      <Switch
        size="xs"
        aria-label={t('settings.shortcuts.enable_shown')}
        title={t('settings.shortcuts.enable_shown')}
        className="mr-px ml-2"
        checked={bound.length > 0 && bound.every(({ preference }) => preference.enabled)}
        disabled={!bound.length}
        onCheckedChange={(enabled) => void toggleShown(enabled)}
      />
    </>
  )
  return (
    <SettingsContentColumn title={t('settings.menu.shortcut')} actions={actions}>
      {groups
        .filter(({ key, count }) => shown.includes(key) && count > 0)
        .map(({ key: group, label }) => (
          <SettingGroup key={group} title={label}>
            {inGroup(group).map((shortcut) => (
              <ShortcutRow
                key={shortcut.command}
                shortcut={shortcut}
                state={states?.[shortcut.command]}
                isRecording={recorded === shortcut.command}
                onRecord={(isRecording) =>
                  setRecorded((current) =>
                    isRecording ? shortcut.command : current === shortcut.command ? undefined : current,
                  )
                }
                findConflictLabel={(preference) => findConflictLabel(shortcut.command, preference)}
                onStore={(patch) => storeOne(shortcut, patch)}
              />
            ))}
          </SettingGroup>
        ))}
    </SettingsContentColumn>
  )
}

/** What the desktop holds for us doesn't reach the page, so it is asked to let go meanwhile. */
function useFreeKeys(isRecording: boolean): void {
  useEffect(() => {
    if (!isRecording) return
    const tell = (next: boolean) =>
      ipcApi
        .request('command.set_recording', next)
        .catch((error: unknown) => logger.warn('The desktop keeps its shortcuts', error))
    void tell(true)
    return () => void tell(false)
  }, [isRecording])
}
