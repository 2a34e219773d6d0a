import { startModelServer } from '../modelServer'
import { ANSWER, prepareChats } from '../support/longChats'
import { measureOpening, openConversation } from '../support/openConversation'
import { readPageTasks } from '../support/pageTasks'
import { startApp } from '../support/startApp'
import type { Benchmark } from './types'

const LONG_TOPIC = 1000

const server = await startModelServer({
  reply: ({ call }) =>
    call?.prompt === 'Go on'
      ? { text: ANSWER.repeat(Math.ceil(50_000 / ANSWER.length)), pace: 1 }
      : 'A title',
})
const app = await startApp()
process.once('exit', () => process.kill(app.pid))
const { page } = app

const chats = await prepareChats(page, server.url)
const long = await chats.write('Long', LONG_TOPIC)
const short = await chats.write('Short', 0)
await page.reload()
await openConversation(page, short.id)

/** By the thread's own time: other programs on a busy machine must not count. */
async function measureStreaming(): Promise<number> {
  await openConversation(page, short.id)
  const browser = page.context().browser()!
  await browser.startTracing(page, { categories: ['toplevel'] })
  // Tracing itself begins with a long task.
  await page.waitForTimeout(1000)
  await page.getByRole('textbox', { name: 'Type a message' }).fill('Go on')
  await page.keyboard.press('Enter')
  // Looking for a role would go through the whole page, within the thread that is measured.
  await page.locator('[aria-label=Regenerate]').waitFor({ timeout: 120_000 })
  await page.waitForTimeout(3000)
  return findLongestTask(await browser.stopTracing())
}

function findLongestTask(trace: Buffer): number {
  const tasks = readPageTasks(trace)
  const begun = Math.min(...tasks.map(({ start }) => start)) + 1_000_000
  return Math.max(...tasks.filter(({ start }) => start > begun).map(({ took }) => took)) / 1000
}

export const benchmarks: Benchmark[] = [
  {
    name: `opening a topic of ${LONG_TOPIC} messages until its end is seen (median)`,
    unit: 'ms',
    target: 300,
    run: () => measureOpening(page, short.id, long.id, long.lastMessageId),
  },
  {
    name: "longest task of the page's thread while an answer of 50 KB comes",
    unit: 'ms',
    target: 50,
    run: measureStreaming,
  },
]
