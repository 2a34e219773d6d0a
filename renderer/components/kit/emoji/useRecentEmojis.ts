import { useCallback, useSyncExternalStore } from 'react'

const KEY = 'ui.emoji.recently_used'
const MAX_RECENT = 24
const none: readonly string[] = []

let lastText: string | null = null
let lastList = none

/** The same text gives the same list, so that nothing is drawn anew for it. */
function read(): readonly string[] {
  const text = localStorage.getItem(KEY)
  if (text !== lastText) {
    lastText = text
    lastList = text ? (JSON.parse(text) as string[]) : none
  }
  return lastList
}

const listeners = new Set<() => void>()

function subscribe(listener: () => void): () => void {
  listeners.add(listener)
  // The other windows tell by this event; this one by the call above.
  window.addEventListener('storage', listener)
  return () => {
    listeners.delete(listener)
    window.removeEventListener('storage', listener)
  }
}

function write(list: readonly string[]): void {
  localStorage.setItem(KEY, JSON.stringify(list))
  for (const listener of listeners) listener()
}

/** The emojis that were chosen last, newest first; they outlast a restart. */
export function useRecentEmojis() {
  const recent = useSyncExternalStore(subscribe, read)
  const pushRecent = useCallback((emoji: string) => {
    write([emoji, ...read().filter((other) => other !== emoji)].slice(0, MAX_RECENT))
  }, [])
  const clearRecent = useCallback(() => write(none), [])
  return { recent, pushRecent, clearRecent }
}
