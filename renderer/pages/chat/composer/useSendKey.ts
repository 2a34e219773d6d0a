import type { SendShortcut } from '@shared/data/preference'
import type { KeyboardEvent } from 'react'

import { usePreference } from '@renderer/hooks/usePreference'

/** Whether a key sends a message, as the user has it. While an input method is at work, Enter takes its proposal. */
export function useSendKey(): (event: KeyboardEvent) => boolean {
  const [shortcut] = usePreference('chat.input.send_shortcut')
  return (event) => !event.nativeEvent.isComposing && isSendKey(event, shortcut)
}

function isSendKey(event: KeyboardEvent, shortcut: SendShortcut): boolean {
  if (event.key !== 'Enter') return false
  const held = { Ctrl: event.ctrlKey, Command: event.metaKey, Alt: event.altKey, Shift: event.shiftKey }
  const wanted = shortcut.split('+')
  return Object.entries(held).every(([key, isHeld]) => isHeld === wanted.includes(key))
}
