import type { Page } from 'playwright-core'

import { startModelServer } from '../modelServer'
import { ANSWER, prepareChats } from '../support/longChats'
import { readPageTasks } from '../support/pageTasks'
import { startApp } from '../support/startApp'
import type { Benchmark } from './types'

const LONG_TOPIC = 1000
const OPENINGS = 7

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
await open(page, short.id)

/** Opens a topic and answers how long it took until its last message, or its composer, stood there. */
function open(where: Page, topicId: string, lastMessageId?: string | null): Promise<number> {
  return where.evaluate(
    async ([topic, message]) => {
      const find = (selector: string) => document.querySelector<HTMLElement>(selector)
      const frame = () => new Promise(requestAnimationFrame)
      while (!find(`[data-topic="${topic}"]`)) await frame()
      const start = performance.now()
      find(`[data-topic="${topic}"]`)!.click()
      const isThere = () => {
        if (!message) return find('[data-ui~="chat.conversation-greeting"]') !== null
        const box = find(`[data-message-id="${message}"]`)?.getBoundingClientRect()
        return box !== undefined && box.height > 0 && box.bottom > 0 && box.bottom <= innerHeight
      }
      while (!isThere()) await frame()
      // The frame is drawn when the next one begins.
      await frame()
      return performance.now() - start
    },
    [topicId, lastMessageId] as const,
  )
}

async function measureOpening(): Promise<number> {
  const times: number[] = []
  for (let round = 0; round < OPENINGS; round++) {
    await open(page, short.id)
    times.push(await open(page, long.id, long.lastMessageId))
  }
  return times.toSorted((a, b) => a - b)[Math.floor(OPENINGS / 2)]!
}

/** By the thread's own time: other programs on a busy machine must not count. */
async function measureStreaming(): Promise<number> {
  await open(page, short.id)
  const browser = page.context().browser()!
  await browser.startTracing(page, { categories: ['toplevel'] })
  // Tracing itself begins with a long task.
  await page.waitForTimeout(1000)
  await page.getByRole('textbox', { name: 'Type a message' }).fill('Go on')
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: 'Regenerate' }).waitFor({ timeout: 120_000 })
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
    run: measureOpening,
  },
  {
    name: "longest task of the page's thread while an answer of 50 KB comes",
    unit: 'ms',
    target: 50,
    run: measureStreaming,
  },
]
