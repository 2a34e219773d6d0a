import type { Page } from 'playwright-core'

/**
 * Gives back what tells how long the page's thread works during an action, in milliseconds: other programs on a busy machine
 * don't count.
 */
export async function measureWork(page: Page): Promise<(action: () => Promise<unknown>) => Promise<number>> {
  const tools = await page.context().newCDPSession(page)
  await tools.send('Performance.enable', { timeDomain: 'threadTicks' })
  const read = async () => {
    const { metrics } = await tools.send('Performance.getMetrics')
    return 1000 * metrics.find(({ name }) => name === 'TaskDuration')!.value
  }
  return async (action) => {
    const before = await read()
    await action()
    return (await read()) - before
  }
}
