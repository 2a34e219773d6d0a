import { createContext, type RefObject, use, useEffect, useState } from 'react'
import { flushSync } from 'react-dom'

/** True around what is drawn to be kept as a picture: there, nothing is left out for being out of sight. */
export const DrawsWholeContext = createContext(false)

/** Whether all of a long text is needed in the page: it is being copied, printed or made a picture of. */
export function useWholeOnDemand(viewer: RefObject<HTMLElement | null>, isActive: boolean): boolean {
  const isCaptured = use(DrawsWholeContext)
  const [isWhole, setIsWhole] = useState(false)
  useEffect(() => {
    if (!isActive) return
    const complete = () => {
      // The browser copies what is in the page when the event has gone round.
      flushSync(() => setIsWhole(true))
      setTimeout(setIsWhole, 0, false)
    }
    const beforeCopy = () => {
      const selection = getSelection()
      if (!selection?.isCollapsed && viewer.current && selection?.containsNode(viewer.current, true))
        complete()
    }
    const beforePrint = () => flushSync(() => setIsWhole(true))
    const afterPrint = () => setIsWhole(false)
    document.addEventListener('copy', beforeCopy, true)
    addEventListener('beforeprint', beforePrint)
    addEventListener('afterprint', afterPrint)
    return () => {
      document.removeEventListener('copy', beforeCopy, true)
      removeEventListener('beforeprint', beforePrint)
      removeEventListener('afterprint', afterPrint)
    }
  }, [viewer, isActive])
  return isCaptured || isWhole
}
