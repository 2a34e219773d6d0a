import { useState } from 'react'

/** Nobody who thinks about the next word is to be interrupted. */
const PAUSE_MS = 3000

/** Whether somebody is in the middle of a text. The handlers belong to what stands around the field. */
export function useWriting() {
  const [writing] = useState(createWriting)
  return writing
}

function createWriting() {
  let field: HTMLElement | undefined
  let lastAt = 0
  let isComposing = false
  const note = ({ target }: { target: EventTarget }) => {
    field = target as HTMLElement
    lastAt = Date.now()
  }
  return {
    isWriting(): boolean {
      const text = field instanceof HTMLInputElement ? field.value : field?.textContent
      return Boolean(text) && (isComposing || Date.now() - lastAt < PAUSE_MS)
    },
    handlers: {
      onInput: note,
      onCompositionStart: () => void (isComposing = true),
      onCompositionEnd: () => void (isComposing = false),
    },
  }
}
