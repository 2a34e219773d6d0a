/** While a page changes, screen readers miss what is said beside it. */
const TAKEN_IN_MS = 300
/** Left there, it would be found on the way through the page. */
const KEPT_MS = 1000

let line: HTMLElement | undefined
let timer: ReturnType<typeof setTimeout> | undefined
let isWaiting = false

/** Whether there is something that would be lost by saying something else now. */
export const isSaying = (): boolean => isWaiting

/**
 * Has screen readers say what others see at a glance, such as a check mark in place of a sign. Gives back what stops it while
 * it isn't said yet. A text in another language than the program's names it, for the right voice.
 */
export function say(text: string | (() => string), lang = ''): () => void {
  if (!line?.isConnected) {
    line = document.createElement('p')
    line.ariaLive = 'polite'
    line.className = 'sr-only'
    document.body.append(line)
  }
  const place = line
  clearTimeout(timer)
  place.textContent = ''
  isWaiting = true
  const saying = setTimeout(() => {
    isWaiting = false
    place.lang = lang
    place.textContent = typeof text === 'string' ? text : text()
    timer = setTimeout(() => (place.textContent = ''), KEPT_MS)
  }, TAKEN_IN_MS)
  timer = saying
  return () => {
    if (timer === saying) isWaiting = false
    clearTimeout(saying)
  }
}
