import { type PrintedKeys, readPrintedKeys } from '@shared/command'
import { useSyncExternalStore } from 'react'

declare global {
  interface Navigator {
    /** Not in every browser. */
    readonly keyboard?: { getLayoutMap(): Promise<ReadonlyMap<string, string>> }
  }
}

let printedKeys: PrintedKeys = new Map()
const listeners = new Set<() => void>()

async function read(): Promise<void> {
  const layout = await navigator.keyboard?.getLayoutMap().catch(() => undefined) // Then the names of the keys must do.
  if (!layout) return
  const next = readPrintedKeys(layout)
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
