import { type RefObject, useEffect, useRef } from 'react'

const ACTIVATION_MS = 400

/**
 * Whether a preview may take the wheel: only once the pointer has rested on it, so that it doesn't catch the list while
 * it scrolls by. Read the flag at each turn.
 */
export function useDelayedScrollActivation(
  viewportRef: RefObject<HTMLElement | null>,
): Readonly<RefObject<boolean>> {
  const isActive = useRef(true)
  useEffect(() => {
    const viewport = viewportRef.current
    if (!viewport) return
    let timer: ReturnType<typeof setTimeout> | undefined
    const deactivate = () => {
      clearTimeout(timer)
      isActive.current = false
    }
    const enter = () => {
      deactivate()
      timer = setTimeout(() => (isActive.current = true), ACTIVATION_MS)
    }
    viewport.addEventListener('pointerenter', enter)
    viewport.addEventListener('pointerleave', deactivate)
    if (viewport.matches(':hover')) enter()
    return () => {
      clearTimeout(timer)
      viewport.removeEventListener('pointerenter', enter)
      viewport.removeEventListener('pointerleave', deactivate)
    }
  }, [viewportRef])
  return isActive
}
