import { useCallback } from 'react'

/**
 * Closes a menu or dialog before the action that was chosen in it: the overlay has begun to leave when the
 * action opens the next one or moves the focus.
 */
export function useCloseBeforeAction(onOpenChange: (open: boolean) => void): (action: () => void) => void {
  return useCallback(
    (action) => {
      onOpenChange(false)
      requestAnimationFrame(() => action())
    },
    [onOpenChange],
  )
}
