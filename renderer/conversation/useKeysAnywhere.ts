import { useEffect, useEffectEvent } from 'react'

import type { ComposerEditor } from '@renderer/components/composer/editor/ComposerEditor'
import { isLooseKey, isLooseLetter } from '@renderer/components/composer/looseKeys'

import { returnFromClicks } from './returnFromClicks'

/** Letters that nothing else has a use for are for the next message. */
export function useKeysAnywhere(editor: ComposerEditor, onEscape: () => void): void {
  const press = useEffectEvent((event: KeyboardEvent) => {
    if (isLooseLetter(event)) editor.focus()
    else if (event.key === 'Escape' && isLooseKey(event)) onEscape()
  })
  useEffect(() => {
    const handle = (event: KeyboardEvent) => press(event)
    window.addEventListener('keydown', handle)
    return () => window.removeEventListener('keydown', handle)
  }, [])
  useEffect(() => returnFromClicks(editor), [editor])
}
