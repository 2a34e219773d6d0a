import type { CommandId } from './commands'
import { canContextExprsOverlap } from './contextOverlap'
import {
  isPlatformSupported,
  type KeybindingRule,
  REGISTERED_KEYBINDINGS,
  resolveRulePreference,
  type ShortcutPreference,
  type StoredShortcuts,
} from './keybindings'
import { normalizeShortcutBinding, type ShortcutBinding, shortcutBindingMatches } from './shortcutKeys'

/** Whether a command's own shortcut collides or one of its additional ones. */
type TriggerKind = 'main' | 'additional'

interface KeybindingConflict {
  command: CommandId
  conflictingCommand: CommandId
  binding: ShortcutBinding
  conflictingBinding: ShortcutBinding
  trigger: TriggerKind
  conflictingTrigger: TriggerKind
}

/**
 * The other commands that would answer to the same keys if `preference` became the command's shortcut. Only what
 * can be live at the same time counts; whether a command is enabled just now doesn't.
 */
export function findKeybindingConflicts({
  command,
  preference,
  preferences,
  platform,
  rules = REGISTERED_KEYBINDINGS,
}: {
  command: string
  preference: ShortcutPreference
  preferences: StoredShortcuts
  platform?: string
  rules?: readonly KeybindingRule[]
}): KeybindingConflict[] {
  const own = rules.find((rule) => rule.command === command)
  const candidate = normalizeShortcutBinding(preference.binding)
  if (!own || !preference.enabled || !candidate.length) return []
  if (!isPlatformSupported(own.supportedPlatforms, platform)) return []

  const triggers = getTriggerBindings(candidate, own.additionalBindings)
  return rules.flatMap((rule) => {
    if (rule.command === own.command || !canBeLiveTogether(own, rule, platform)) return []
    const { enabled, binding } = resolveRulePreference(rule, preferences[rule.command])
    if (!enabled || !binding.length) return []
    const others = getTriggerBindings(binding, rule.additionalBindings)
    return triggers.flatMap((trigger) =>
      others
        .filter((other) => shortcutBindingMatches(trigger.binding, other.binding, platform))
        .map((other) => ({
          command: own.command,
          conflictingCommand: rule.command,
          binding: trigger.binding,
          conflictingBinding: other.binding,
          trigger: trigger.kind,
          conflictingTrigger: other.kind,
        })),
    )
  })
}

const getTriggerBindings = (
  main: ShortcutBinding,
  additional: readonly ShortcutBinding[] = [],
): { kind: TriggerKind; binding: ShortcutBinding }[] => [
  { kind: 'main', binding: main },
  ...additional.map((binding) => ({ kind: 'additional' as const, binding })),
]

/**
 * Whether two shortcuts can be active at the same time. Scopes don't matter: those of all scopes are while a page has
 * the focus.
 */
const canBeLiveTogether = (left: KeybindingRule, right: KeybindingRule, platform?: string): boolean =>
  platformsOverlap(left.supportedPlatforms, right.supportedPlatforms, platform) &&
  canContextExprsOverlap(left.when, right.when)

function platformsOverlap(
  left: readonly string[] | undefined,
  right: readonly string[] | undefined,
  platform?: string,
): boolean {
  if (platform !== undefined)
    return isPlatformSupported(left, platform) && isPlatformSupported(right, platform)
  return !left?.length || !right?.length || left.some((name) => right.includes(name))
}
