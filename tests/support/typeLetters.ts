import type { Page } from 'playwright-core'

/** Types where the focus is and answers how long a letter takes, from its key to the frame that shows it (median). */
export async function typeLetters(page: Page, letters: string): Promise<number> {
  await page.evaluate(() => {
    const times: number[] = []
    Object.assign(window, { times })
    // From the key's own time to the frame that shows what it did.
    new PerformanceObserver((entries) => {
      for (const { name, duration } of entries.getEntries()) if (name === 'keydown') times.push(duration)
    }).observe({ type: 'event', durationThreshold: 16 } as PerformanceObserverInit)
  })
  await page.keyboard.type(letters, { delay: 50 })
  await page.waitForTimeout(500)
  const slow = await page.evaluate(() => (window as unknown as { times: number[] }).times)
  // Quicker ones than the observer reports are below its threshold.
  const all = [...slow, ...Array<number>(Math.max(0, letters.length - slow.length)).fill(16)]
  return all.toSorted((a, b) => a - b)[Math.floor(all.length / 2)]!
}
