import { cpSync, rmSync } from 'node:fs'
import { setTimeout as delay } from 'node:timers/promises'

import type { Page } from 'playwright-core'

import { startModelServer } from '../modelServer'
import { openRoute, prepareChats } from '../support/longChats'
import { hasBrowser, startApp } from '../support/startApp'
import { measureWork } from '../support/measureWork'
import { median } from '../support/median'
import type { Benchmark } from './types'

const MESSAGES = 50
const TABS = 12
const SWITCHES = 20
const STARTS = 11

const server = await startModelServer()
const first = await startApp()
const chats = await prepareChats(first.page, server.url)
const topics: Awaited<ReturnType<typeof chats.write>>[] = []
for (let index = 0; index < TABS; index++) topics.push(await chats.write(`Chat ${index}`, MESSAGES))
const [one, other] = topics as [(typeof topics)[number], (typeof topics)[number]]
await first.page.reload()
await untilSeen(first.page, null)
await openRoute(first.page, `/app/chat?topicId=${one.id}`)
await untilSeen(first.page, one.lastMessageId)
await first.page.getByRole('tab', { selected: true }).click({ button: 'right' })
await first.page
  .getByRole('menuitem', { name: 'Close other tabs' })
  .click({ timeout: 2000 })
  .catch(() => {})
await first.quit()

const manyTabs = `${first.folder}-many`
while (hasBrowser(first.folder)) await delay(50)
cpSync(first.folder, manyTabs, { recursive: true, filter: (file) => !file.includes('Singleton') })
process.once('exit', () => {
  for (const folder of [first.folder, manyTabs]) rmSync(folder, { recursive: true, force: true })
})

/** Resolves when the message stands in the window, or any when there is none to look for. */
function untilSeen(page: Page, messageId: string | null): Promise<unknown> {
  const selector = messageId ? `[data-message-id="${messageId}"]` : '[role=tab]'
  return page.locator(selector).first().waitFor()
}

interface Switch {
  frames: number
  work: number
}
let switches: Promise<Switch> | undefined

/**
 * How many frames come after a press on a tab until one has its chat, and how long the page's thread works in all: by
 * its own time, since other programs on a busy machine must not count.
 */
async function measureSwitches(): Promise<Switch> {
  const app = await startApp({ folder: manyTabs })
  const { page } = app
  await untilSeen(page, null)
  for (const topic of topics.toReversed()) {
    await openRoute(page, `/app/chat?topicId=${topic.id}`)
    await untilSeen(page, topic.lastMessageId)
  }
  const workOf = await measureWork(page)
  const switchTabs = () =>
    page.evaluate(
      async ([count, messages]) => {
        const idle = () => new Promise((resolve) => requestIdleCallback(resolve))
        const isSeen = (id: string) => {
          const box = document.querySelector(`[data-message-id="${id}"]`)?.getBoundingClientRect()
          return box !== undefined && box.height > 0 && box.bottom > 0 && box.top < innerHeight
        }
        const tabs = [...document.querySelectorAll<HTMLElement>('[role=tab]')]
        const pressed = ['Chat 0', 'Chat 1'].map((name) => tabs.find(({ title }) => title === name)!)
        const frames: number[] = []
        for (let index = 0; index < (count as number); index++) {
          const next = index % 2
          await idle()
          pressed[next]!.click()
          let passed = 0
          do {
            await new Promise(requestAnimationFrame)
            passed++
          } while (!isSeen((messages as string[])[next]!))
          frames.push(passed)
        }
        await idle()
        return frames
      },
      [SWITCHES, [one.lastMessageId, other.lastMessageId]],
    )
  await switchTabs() // The first times are slower.
  let frames: number[] = []
  const work = await workOf(async () => (frames = await switchTabs()))
  await app.quit()
  return { frames: median(frames), work: work / SWITCHES }
}

/**
 * Compares the lightest starts. The same profile takes 0.7 or 0.8 s by chance, which moves a median by more than the tabs
 * do; other work only ever adds to a start.
 */
async function compareStarts(): Promise<number> {
  await (switches ??= measureSwitches())
  const few: number[] = []
  const many: number[] = []
  for (let round = 0; round < STARTS; round++) {
    few.push(await measureStart(first.folder))
    many.push(await measureStart(manyTabs))
  }
  const [one, all] = [Math.min(...few), Math.min(...many)]
  console.log(`  one tab ${one.toFixed(0)} ms, ${TABS} tabs ${all.toFixed(0)} ms`)
  return all / one
}

/** How long the page's process has worked until its chat is there. */
async function measureStart(folder: string): Promise<number> {
  const app = await startApp({ folder })
  await app.page.getByRole('article').last().waitFor()
  await app.page.evaluate(() => new Promise((resolve) => requestIdleCallback(resolve)))
  const tools = await app.page.context().newCDPSession(app.page)
  await tools.send('Performance.enable')
  const { metrics } = await tools.send('Performance.getMetrics')
  await app.quit()
  return metrics.find(({ name }) => name === 'ProcessTime')!.value * 1000
}

export const benchmarks: Benchmark[] = [
  {
    name: `from a press on a tab until its chat of ${MESSAGES} messages is seen`,
    unit: 'frames',
    target: 1,
    run: async () => (await (switches ??= measureSwitches())).frames,
  },
  {
    name: "work of the page's thread for it in all",
    unit: 'ms',
    target: 100,
    run: async () => (await (switches ??= measureSwitches())).work,
  },
  {
    name: `work of the page for a start with ${TABS} tabs, against one`,
    unit: '×',
    target: 1.1,
    run: compareStarts,
  },
]
