import { type PrintedKeys, readPrintedKeys } from '@shared/command'
import { useSyncExternalStore } from 'react'

import { isMac } from '@renderer/components/kit'

declare global {
  interface Navigator {
    /** Not in every browser. */
    readonly keyboard?: { getLayoutMap(): Promise<ReadonlyMap<string, string>> }
  }
}

/** Some keyboards have words of their own, and are known by a letter that others lack. Those of Macs have signs. */
const WORDS = [
  {
    code: 'Minus',
    letter: 'ß',
    ctrl: 'Strg',
    shift: 'Umschalt',
    del: 'Entf',
    space: 'Leertaste',
    escape: 'Esc',
    enter: 'Eingabe',
  },
  {
    code: 'KeyQ',
    letter: 'a',
    ctrl: 'Ctrl',
    shift: 'Maj',
    del: 'Suppr',
    space: 'Espace',
    escape: 'Échap',
    enter: 'Entrée',
  },
  {
    code: 'Semicolon',
    letter: 'ñ',
    ctrl: 'Ctrl',
    shift: 'Mayús',
    del: 'Supr',
    space: 'Espacio',
    escape: 'Esc',
    enter: 'Intro',
  },
]

function readWords(layout: ReadonlyMap<string, string>): [token: string, word: string][] {
  const words = isMac ? undefined : WORDS.find(({ code, letter }) => layout.get(code) === letter)
  if (!words) return []
  const { ctrl, shift, del, space, escape, enter } = words
  return [
    ['CommandOrControl', ctrl],
    ['Ctrl', ctrl],
    ['Shift', shift],
    ['Delete', del],
    ['Space', space],
    ['Escape', escape],
    ['Enter', enter],
  ]
}

let printedKeys: PrintedKeys = new Map()
const listeners = new Set<() => void>()

async function read(): Promise<void> {
  const layout = await navigator.keyboard?.getLayoutMap().catch(() => undefined) // Then the names of the keys must do.
  if (!layout) return
  const next = new Map([...readPrintedKeys(layout), ...readWords(layout)])
  if (JSON.stringify([...next]) === JSON.stringify([...printedKeys])) return
  printedKeys = next
  for (const listener of listeners) listener()
}

function subscribe(listener: () => void): () => void {
  if (listeners.size === 0) {
    void read()
    // The keyboard may have been changed elsewhere.
    window.addEventListener('focus', read)
  }
  listeners.add(listener)
  return () => {
    listeners.delete(listener)
    if (listeners.size === 0) window.removeEventListener('focus', read)
  }
}

/** A shortcut is a place on the keyboard: where "[" is on most, a German one has "Ü". */
export const usePrintedKeys = (): PrintedKeys => useSyncExternalStore(subscribe, () => printedKeys)

/** As menus write the key that removes something from a list. */
export function useDeleteKey(): string {
  const printed = usePrintedKeys()
  return isMac ? '⌘⌫' : (printed.get('Delete') ?? 'Del')
}
