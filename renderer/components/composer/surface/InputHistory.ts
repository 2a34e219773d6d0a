import { cacheService } from '@renderer/services/cache/CacheService'

import type { ComposerEditor } from '../editor/ComposerEditor'

const KEY = 'ui.composer.input_history'
const MOST_ENTRIES = 20

/** Notes what was sent, for all composers. */
export function saveToInputHistory(text: string): void {
  const entry = text.trim()
  if (!entry) return
  const others = cacheService.getPersist(KEY).filter((other) => other !== entry)
  cacheService.setPersist(KEY, [entry, ...others].slice(0, MOST_ENTRIES))
}

/** Leads through what was sent before, as a shell does, and back to what was being written. */
export class InputHistory {
  #index = -1
  /** As it was when the walk began: new entries don't move the others. */
  #entries: readonly string[] = []

  constructor(private readonly editor: ComposerEditor) {}

  get #isBrowsing(): boolean {
    return this.editor.borrower === this
  }

  /** True when the key has been used. */
  onKeyDown({ key, shiftKey, ctrlKey, altKey, metaKey }: KeyboardEvent): boolean {
    if ((key !== 'ArrowUp' && key !== 'ArrowDown') || shiftKey || ctrlKey || altKey || metaKey) return false
    const isBorrowed = this.editor.borrower !== undefined && !this.#isBrowsing
    return !isBorrowed && this.#isMeant(key) && this.#step(key === 'ArrowUp' ? 1 : -1)
  }

  /** In the middle of a text the arrows move the cursor. */
  #isMeant(key: string): boolean {
    if (!this.editor.getText().trim()) return true
    const { state, view } = this.editor.tiptap
    const { from, to, empty, $head } = state.selection
    const end = state.doc.content.size - 1
    if (!empty) return from <= 1 && to >= end
    if (from < end) return false
    if (key === 'ArrowUp' && this.#isBrowsing && !this.editor.isLentChanged) return true
    const isUp = key === 'ArrowUp'
    const isBorderLine = $head.index(0) === (isUp ? 0 : state.doc.childCount - 1)
    return isBorderLine && view.endOfTextblock(isUp ? 'up' : 'down')
  }

  #step(step: 1 | -1): boolean {
    if (this.#isBrowsing && this.editor.isLentChanged) {
      // Who rewrites what was recalled writes a draft: nothing lies below it, and the walk begins anew above it.
      if (step < 0) return false
      this.editor.keepLent()
    }
    const isBrowsing = this.#isBrowsing
    if (!isBrowsing) {
      this.#index = -1
      this.#entries = cacheService.getPersist(KEY)
    }
    const next = Math.min(this.#entries.length - 1, Math.max(-1, this.#index + step))
    if (next === this.#index) return isBrowsing
    this.#index = next
    const entry = this.#entries[next]
    if (entry === undefined) this.editor.takeBack()
    else this.editor.lend(this, { text: entry, tokens: [] })
    return true
  }
}
