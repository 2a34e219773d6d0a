const KEYBOARD_SCROLL_KEYS: Record<string, -1 | 0 | 1> = {
  ArrowUp: -1,
  PageUp: -1,
  Home: -1,
  ArrowDown: 1,
  PageDown: 1,
  End: 1,
  // The browser brings what gets the focus into sight.
  Tab: 0,
}
/** On these the space bar does something else. */
const KEYBOARD_ACTIVATION_SELECTOR =
  'a[href], button, input, textarea, select, summary, video, audio, [contenteditable], [role=button], [role=checkbox], [role=switch], [role=menuitem], [role=tab]'

const isSpace = (key: string) => key === ' ' || key === 'Spacebar'

/** Whether a key pressed in a list scrolls it. */
export function isKeyboardScrollIntent(
  { key, target }: Pick<KeyboardEvent, 'key' | 'target'>,
  scroller: Element,
): boolean {
  if (!isSpace(key)) return key in KEYBOARD_SCROLL_KEYS
  return target === scroller || !(target as Element).closest(KEYBOARD_ACTIVATION_SELECTOR)
}

export function directionOfKey({ key, shiftKey }: Pick<KeyboardEvent, 'key' | 'shiftKey'>): -1 | 0 | 1 {
  return isSpace(key) ? (shiftKey ? -1 : 1) : (KEYBOARD_SCROLL_KEYS[key] ?? 0)
}
