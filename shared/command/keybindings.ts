import { DefaultPreferences, type ShortcutPreference, type StoredPreferenceKey } from '../data/preference'
import { type CommandId, commandRows, type CommandScope } from './commands'
import { type CommandContext, type ContextExpr, evaluateContextExpr } from './contextExpr'
import {
  formatShortcutBinding,
  getCommandAccelerator,
  normalizeShortcutBinding,
  type PrintedKeys,
  type ShortcutBinding,
  shortcutBindingMatches,
} from './shortcutKeys'

export type { ShortcutPreference }
export type ShortcutPreferenceKey = Extract<StoredPreferenceKey, `shortcut.${string}`>

/** Default shortcut of a command; the user's own is stored under `preferenceKey`. */
export interface KeybindingRule {
  command: CommandId
  preferenceKey: ShortcutPreferenceKey
  defaultPreference: ShortcutPreference
  scope: CommandScope
  /** Registered with the system, so that it works even while no window has the focus. */
  global: boolean
  /** Platforms that have the shortcut ("darwin", "win32", "linux"); absent: all. */
  supportedPlatforms?: readonly string[]
  when?: ContextExpr
  additionalBindings?: readonly ShortcutBinding[]
}

export const REGISTERED_KEYBINDINGS: readonly KeybindingRule[] = commandRows.flatMap(
  ([command, { scope, additionalBindings }]) => {
    const preferenceKey = `shortcut.${command}`
    if (!isShortcutPreferenceKey(preferenceKey)) return []
    const defaultPreference = DefaultPreferences.default[preferenceKey]
    return [
      { command, preferenceKey, defaultPreference, scope, global: scope === 'global', additionalBindings },
    ]
  },
)

function isShortcutPreferenceKey(key: string): key is ShortcutPreferenceKey {
  return Object.hasOwn(DefaultPreferences.default, key)
}

/** Command id to preference key, for reading all shortcuts at once. */
export const shortcutPreferenceKeyMap = Object.fromEntries(
  REGISTERED_KEYBINDINGS.map(({ command, preferenceKey }) => [command, preferenceKey]),
) as Readonly<Partial<Record<CommandId, ShortcutPreferenceKey>>>

const rules: ReadonlyMap<string, KeybindingRule> = new Map(
  REGISTERED_KEYBINDINGS.map((rule) => [rule.command, rule]),
)

export const findKeybindingRule = (command: string): KeybindingRule | undefined => rules.get(command)

/** Default shortcuts by preference key, for resetting all of them. */
export const getAllShortcutDefaultPreferences = () =>
  Object.fromEntries(
    REGISTERED_KEYBINDINGS.map(({ preferenceKey, defaultPreference }) => [preferenceKey, defaultPreference]),
  ) as Record<ShortcutPreferenceKey, ShortcutPreference>

// ---- shortcuts with the user's changes ------------------------------------------------------------------

/** A shortcut preference as stored. Absent: the user changed nothing. An empty binding: the user wants none. */
export type StoredShortcut = Partial<ShortcutPreference> | null | undefined
export type StoredShortcuts = Readonly<Partial<Record<CommandId, StoredShortcut>>>

export function resolveCommandShortcutPreference(
  command: string,
  stored: StoredShortcut,
): ShortcutPreference | undefined {
  const rule = findKeybindingRule(command)
  return rule && resolveRulePreference(rule, stored)
}

export function resolveRulePreference(
  { defaultPreference }: KeybindingRule,
  stored: StoredShortcut,
): ShortcutPreference {
  return {
    binding: stored ? normalizeShortcutBinding(stored.binding ?? []) : defaultPreference.binding,
    enabled: typeof stored?.enabled === 'boolean' ? stored.enabled : defaultPreference.enabled,
  }
}

export interface ResolvedKeybinding extends ShortcutPreference {
  command: CommandId
  /** Absent while the shortcut is switched off. */
  accelerator?: string
  additionalBindings: readonly ShortcutBinding[]
}

interface Circumstances {
  context: CommandContext
  platform?: string
}

export function resolveCommandKeybinding({
  command,
  preference,
  ...circumstances
}: Circumstances & { command: string; preference: StoredShortcut }): ResolvedKeybinding | undefined {
  const rule = findKeybindingRule(command)
  return rule && applies(rule, circumstances) ? resolveRule(rule, preference) : undefined
}

function resolveRule(rule: KeybindingRule, stored: StoredShortcut): ResolvedKeybinding {
  const { binding, enabled } = resolveRulePreference(rule, stored)
  const accelerator = enabled ? getCommandAccelerator(binding) : undefined
  const { command, additionalBindings = [] } = rule
  return { command, binding, enabled, accelerator, additionalBindings }
}

const applies = (rule: KeybindingRule, { context, platform }: Circumstances): boolean =>
  isPlatformSupported(rule.supportedPlatforms, platform) && evaluateContextExpr(rule.when, context)

export const isPlatformSupported = (platforms: readonly string[] | undefined, platform?: string): boolean =>
  !platforms?.length || platform === undefined || platforms.includes(platform)

/** How menus, tooltips and hints write a command's shortcut; undefined when it has none. */
export function getCommandShortcutLabel(
  command: string,
  stored: StoredShortcut,
  { isMac, printedKeys, ...circumstances }: Circumstances & { isMac: boolean; printedKeys?: PrintedKeys },
): string | undefined {
  const keybinding = resolveCommandKeybinding({ command, preference: stored, ...circumstances })
  if (!keybinding?.enabled || !keybinding.binding.length) return undefined
  return formatShortcutBinding(keybinding.binding, isMac, printedKeys) || undefined
}

/** Finds the command that a pressed key combination triggers. */
export function resolveCommandByKeybinding({
  binding,
  preferences,
  scope,
  canExecuteCommand = () => true,
  ...circumstances
}: Circumstances & {
  binding: readonly string[]
  preferences: StoredShortcuts
  scope: CommandScope
  canExecuteCommand?: (command: CommandId) => boolean
}): CommandId | undefined {
  if (!binding.length) return undefined
  const matches = (other: readonly string[]) => shortcutBindingMatches(binding, other, circumstances.platform)
  return REGISTERED_KEYBINDINGS.find((rule) => {
    if (!isScopeSupported(rule.scope, scope) || !applies(rule, circumstances)) return false
    const keybinding = resolveRule(rule, preferences[rule.command])
    if (!keybinding.enabled || !keybinding.binding.length) return false
    const isPressed = [keybinding.binding, ...keybinding.additionalBindings].some(matches)
    return isPressed && canExecuteCommand(rule.command)
  })?.command
}

const SCOPES: readonly CommandScope[] = ['global', 'window', 'page']

/** Whether a shortcut of one scope is handled in another: a page handles those of wider scopes too. */
export const isScopeSupported = (ruleScope: CommandScope, askedScope: CommandScope): boolean =>
  SCOPES.indexOf(ruleScope) <= SCOPES.indexOf(askedScope)

/** The preference to store after a change; the first change also stores the default. */
export function buildNextPreference(
  effective: ShortcutPreference,
  stored: StoredShortcut,
  patch: Partial<ShortcutPreference>,
): ShortcutPreference {
  const binding = patch.binding ?? stored?.binding
  return {
    binding: binding ? normalizeShortcutBinding(binding) : effective.binding,
    enabled: patch.enabled ?? stored?.enabled ?? effective.enabled,
  }
}
