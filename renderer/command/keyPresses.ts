import {
  type CommandContext,
  findCommandDefinition,
  getShortcutBindingFromKeyboardEvent,
  isValidShortcut,
  REGISTERED_KEYBINDINGS,
  resolveCommandByKeybinding,
} from '@shared/command'

import { isDialogOpen, isMac, platform } from '@renderer/components/kit'
import { preferenceService } from '@renderer/services/PreferenceService'

import type { CommandRuntime } from './CommandRuntime'

/** Runs the command whose shortcut was pressed, unless somebody on the way has taken the key. */
export function createKeyHandler(runtime: CommandRuntime, getContext: () => CommandContext) {
  return (event: KeyboardEvent): void => {
    if (event.defaultPrevented || event.repeat || isForInputMethod(event) || writesText(event)) return
    const binding = getShortcutBindingFromKeyboardEvent(event, platform)
    if (!isValidShortcut(binding)) return
    const command = resolveCommandByKeybinding({
      binding,
      preferences: Object.fromEntries(
        REGISTERED_KEYBINDINGS.map(({ command: id, preferenceKey }) => [
          id,
          preferenceService.peek(preferenceKey),
        ]),
      ),
      context: getContext(),
      platform,
      scope: 'page',
      canExecuteCommand: (id) => runtime.canExecute(id),
    })
    if (!command) return
    event.preventDefault()
    // Its page is out of reach until the question over it is answered.
    if (isDialogOpen('page') && findCommandDefinition(command)?.scope === 'page') return
    runtime.execute(command)
  }
}

/** The key chooses or confirms a candidate. Chromium reports some of these presses as "Process" alone. */
const isForInputMethod = (event: KeyboardEvent): boolean => event.isComposing || event.key === 'Process'

/** In a text field, Shift and on many keyboards AltGr or Option write letters and signs of their own. */
function writesText(event: KeyboardEvent): boolean {
  const [target] = event.composedPath()
  const isField =
    target instanceof HTMLElement && (target.isContentEditable || target.matches('input, textarea, select'))
  if (!isField || !(event.key.length === 1 || event.key === 'Dead')) return false
  if (event.getModifierState('AltGraph')) return true
  return !event.ctrlKey && !event.metaKey && (isMac || !event.altKey)
}
