import { type RefObject, useEffect, useRef } from 'react'

const HEARD_MS = 150

/**
 * For a page whose steps take each other's place. Screen readers stay silent about a field that gets the focus in the same
 * moment as the button goes that led to it, and take what is typed for their own commands. So the page has the focus for a
 * moment; a key that is pressed meanwhile reaches the field.
 */
export function useHeardFocus(page: RefObject<HTMLElement | null>, step: unknown): void {
  const known = useRef(step)
  useEffect(() => {
    const field = document.activeElement
    if (known.current === step || !page.current!.contains(field)) return
    known.current = step
    const goOn = () => {
      if (document.activeElement === page.current) (field as HTMLElement).focus()
    }
    page.current!.focus({ preventScroll: true })
    const timer = setTimeout(goOn, HEARD_MS)
    window.addEventListener('keydown', goOn, { capture: true, once: true })
    return () => {
      clearTimeout(timer)
      window.removeEventListener('keydown', goOn, { capture: true })
    }
  }, [page, step])
}
