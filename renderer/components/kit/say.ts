/** Delay before an announcement, because screen readers miss one that comes while the page changes. */
const TAKEN_IN_MS = 300
/** Time until the announced text is removed: users would otherwise come across it when reading through the page. */
const KEPT_MS = 1000

let line: HTMLElement | undefined
let timer: ReturnType<typeof setTimeout> | undefined
let isWaiting = false
let last = ''

/** Whether an announcement is still waiting, which another one would replace. */
export const isSaying = (): boolean => isWaiting

/**
 * Announces a text to screen readers (live region): something that others see at a glance, such as the check mark after
 * copying. `lang` is the language of the text when it isn't the program's, for the right voice. Returns the function
 * that cancels it while it is still waiting.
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
    // The space makes Orca read the same text again, as when a second search has no results either.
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
