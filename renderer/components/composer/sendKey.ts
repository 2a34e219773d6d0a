import type { SendShortcut } from '@shared/data/preference'
import { useCallback } from 'react'

import { usePreference } from '@renderer/hooks/usePreference'

type Key = Pick<KeyboardEvent, 'key' | 'ctrlKey' | 'metaKey' | 'altKey' | 'shiftKey'>

function isComposerSendKeyPressed(event: Key, shortcut: SendShortcut): boolean {
  if (event.key !== 'Enter') return false
  const held = { Ctrl: event.ctrlKey, Command: event.metaKey, Alt: event.altKey, Shift: event.shiftKey }
  const wanted = shortcut.split('+')
  return Object.entries(held).every(([key, isHeld]) => isHeld === wanted.includes(key))
}

/** Whether a key sends a message, as the user has it. While an input method is at work, Enter takes its proposal. */
export function useSendKey(): (event: KeyboardEvent) => boolean {
  const [shortcut] = usePreference('chat.input.send_shortcut')
  return useCallback((event) => !event.isComposing && isComposerSendKeyPressed(event, shortcut), [shortcut])
}
