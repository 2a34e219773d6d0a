/** While a page changes, screen readers miss what is said beside it. */
const TAKEN_IN_MS = 300
/** Left there, it would be found on the way through the page. */
const KEPT_MS = 1000

let line: HTMLElement | undefined
let timer: ReturnType<typeof setTimeout> | undefined
let isWaiting = false
let last = ''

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
    line.className = 'sr-only whitespace-pre'
    document.body.append(line)
  }
  const place = line
  clearTimeout(timer)
  place.textContent = ''
  isWaiting = true
  const saying = setTimeout(() => {
    isWaiting = false
    place.lang = lang
    const words = typeof text === 'string' ? text : text()
    // Orca is silent about what it has just said, such as that another word isn't found either.
    last = words && words === last ? `${words} ` : words
    place.textContent = last
    timer = setTimeout(() => (place.textContent = ''), KEPT_MS)
  }, TAKEN_IN_MS)
  timer = saying
  return () => {
    if (timer === saying) isWaiting = false
    clearTimeout(saying)
  }
}
