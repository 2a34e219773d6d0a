import { getWayBack, takesFocus } from '../dialog/Dialog'

const CONTROLS = 'button, input, [href], [tabindex]'
const LONGEST_DELETION_MS = 10_000

/**
 * What had the keyboard often goes with what is deleted. The keyboard then goes on beside it: at the same button of the
 * next row, or of the one before. Call it before the question, and what it returns when the answer is yes;
 * both at once where nobody is asked.
 */
export function rememberPlace(): () => void {
  const way = getWayBack().map((element) => ({
    element,
    neighbours: [element.nextElementSibling, element.previousElementSibling],
  }))
  return () => {
    const start = way[0]?.element
    // After a press of the mouse nobody looks for the keyboard.
    if (!start || !document.activeElement?.matches(':focus-visible')) return
    const observer = new MutationObserver(() => {
      const { activeElement } = document
      if (start.isConnected || activeElement?.closest('[role*=dialog][data-state=closed]')) return
      stop()
      if (!way.some(({ element }) => element === activeElement)) return
      const { element: gone, neighbours } = way.findLast(({ element }) => !element.isConnected)!
      const index = controlsOf(gone).indexOf(start)
      const around = way.map(({ element }) => element).filter((element) => element.isConnected)
      for (const place of [...neighbours, ...around]) {
        const controls = place?.isConnected ? controlsOf(place) : []
        if (!controls.some(takesFocus)) continue
        // Some buttons are there only while the keyboard is in their row.
        controls[index]?.focus()
        return
      }
    })
    observer.observe(document.body, { childList: true, subtree: true })
    const timer = setTimeout(() => observer.disconnect(), LONGEST_DELETION_MS)
    const stop = () => {
      observer.disconnect()
      clearTimeout(timer)
    }
  }
}

const controlsOf = (element: Element) =>
  [element, ...element.querySelectorAll(CONTROLS)].filter((each) => each instanceof HTMLElement)
