import { useCallback } from 'react'

/**
 * Closes a menu or dialog before running the action selected in it, because the action may open another one or move the
 * focus.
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
