import { useEffect, useEffectEvent } from 'react'

import { isLooseLetter } from '@renderer/components/composer/looseKeys'

/** Has the keyboard while nobody has clicked into the page. */
const PAGE_START = '[data-slot=page-start]'

/** Who has pressed a button beside the text, such as the one that hides the list, writes on. In the list letters mean nothing. */
export function useLettersAnywhere(takeKeyboard: () => void): void {
  const press = useEffectEvent((event: KeyboardEvent) => {
    const target = event.target as HTMLElement
    const isBeside =
      target === document.body ||
      target.matches(PAGE_START) ||
      (target.closest('#notes-page') && !target.closest('search'))
    if (isBeside && isLooseLetter(event)) takeKeyboard()
  })
  useEffect(() => {
    const handle = (event: KeyboardEvent) => press(event)
    window.addEventListener('keydown', handle)
    return () => window.removeEventListener('keydown', handle)
  }, [])
}
