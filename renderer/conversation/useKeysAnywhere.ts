import { useEffect, useEffectEvent } from 'react'

import type { ComposerEditor } from '@renderer/components/composer/editor/ComposerEditor'

/** What takes the keys for itself. */
const OTHERS =
  'input, textarea, select, [contenteditable=true], [role=dialog], [role=alertdialog], [role=menu]'

/** Whoever presses a key without having chosen a field means the conversation: letters are for the next message. */
export function useKeysAnywhere(editor: ComposerEditor, onEscape: () => void): void {
  const press = useEffectEvent((event: KeyboardEvent) => {
    if (event.defaultPrevented || (event.target as HTMLElement).closest(OTHERS)) return
    const { key, ctrlKey, metaKey, altKey } = event
    if (key === 'Escape') onEscape()
    else if (key.length === 1 && key !== ' ' && !ctrlKey && !metaKey && !altKey) editor.focus()
  })
  useEffect(() => {
    const handle = (event: KeyboardEvent) => press(event)
    window.addEventListener('keydown', handle)
    return () => window.removeEventListener('keydown', handle)
  }, [])
}
