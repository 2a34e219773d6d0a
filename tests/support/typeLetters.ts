import type { Page } from 'playwright-core'

/** A letter that the next frame shows. The browser counts in steps of 8 ms, and tells nothing of shorter times. */
const FRAME_MS = 16

/** Types where the focus is and answers how long each letter took, from its key to the frame that shows it. */
export async function typeLetters(page: Page, letters: string): Promise<number[]> {
  const typed = await page.evaluateHandle((frame) => {
    const times = new Map<number, number>()
    const end = new AbortController()
    const note = ({ timeStamp }: KeyboardEvent) => times.set(timeStamp, frame)
    addEventListener('keydown', note, { capture: true, signal: end.signal })
    const observer = new PerformanceObserver((entries) => {
      for (const { name, startTime, duration } of entries.getEntries())
        if (name === 'keydown' && times.has(startTime)) times.set(startTime, Math.max(frame, duration))
    })
    observer.observe({ type: 'event', durationThreshold: frame } as PerformanceObserverInit)
    return {
      stop() {
        end.abort()
        observer.disconnect()
        return [...times.values()]
      },
    }
  }, FRAME_MS)
  await page.keyboard.type(letters, { delay: 50 })
  await page.waitForTimeout(500)
  return typed.evaluate(({ stop }) => stop())
}

/** How many of a hundred came later than with the next frame. */
export const getLateShare = (times: readonly number[]): number =>
  (100 * times.filter((time) => time > FRAME_MS).length) / times.length
