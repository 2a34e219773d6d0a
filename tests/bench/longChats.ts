import type { Model } from '@shared/data/model'
import Database from 'better-sqlite3'
import path from 'node:path'
import type { Page } from 'playwright-core'

import { startModelServer } from '../modelServer'
import { askDataApi } from '../support/askDataApi'
import { addLongTopic } from '../support/longTopic'
import { median } from '../support/median'
import { startApp } from '../support/startApp'
import { typeLetters } from '../support/typeLetters'
import type { Benchmark } from './types'

const MESSAGES = 10_000
/** With these the conversation has 200 MB. */
const OUTPUT_LENGTH = 37_000
const MOST_MESSAGES = 35_000
const LETTERS = 40
const OPENINGS = 5

const server = await startModelServer({
  reply: ({ call }) =>
    call?.prompt === 'Go on'
      ? { text: 'Some **bold** words, and `code`, until the line is full.\n\n'.repeat(2000), pace: 2 }
      : 'A title',
})

const ask = <Answer>(page: Page, method: string, address: string, body?: unknown): Promise<Answer> =>
  askDataApi(page, method, address, body)

const first = await startApp()
await ask(first.page, 'POST', '/providers', {
  providerId: 'mine',
  name: 'Mine',
  defaultChatEndpoint: 'openai-chat-completions',
  endpointConfigs: { 'openai-chat-completions': { baseUrl: server.url } },
})
const [model] = await ask<Model[]>(first.page, 'POST', '/models', [{ providerId: 'mine', modelId: 'gpt-4o' }])
const { items: assistants } = await ask<{ items: { id: string }[] }>(first.page, 'GET', '/assistants')
const assistantId = assistants[0]!.id
await ask(first.page, 'PATCH', `/assistants/${assistantId}`, { modelId: model!.id })
await ask(first.page, 'PATCH', '/providers/mine', { isEnabled: true })
await first.quit()

const database = new Database(path.join(first.userData, 'Data/zentri-studio.sqlite'))
const author = { assistantId, modelId: model!.id }
const long = addLongTopic(database, {
  name: 'Long',
  messages: MESSAGES,
  outputLength: OUTPUT_LENGTH,
  ...author,
})
const other = addLongTopic(database, { name: 'Other', messages: MESSAGES, ...author })
const longest = addLongTopic(database, { name: 'Longest', messages: MOST_MESSAGES, ...author })
database.close()

const app = await startApp({ folder: first.folder })
process.once('exit', () => process.kill(app.pid))
const { page } = app
await page.locator(`[data-topic="${other.topicId}"]`).waitFor()

/** Opens a topic and answers how long it took until its last message stood there. */
function open({ topicId, lastMessageId }: typeof long): Promise<number> {
  return page.evaluate(
    async ([topic, message]) => {
      const frame = () => new Promise(requestAnimationFrame)
      const start = performance.now()
      document.querySelector<HTMLElement>(`[data-topic="${topic}"]`)!.click()
      const isThere = () => {
        const box = document.querySelector(`[data-message-id="${message}"]`)?.getBoundingClientRect()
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

/** Who has scrolled away comes back to the same place. */
async function openAtEnd(): Promise<void> {
  await page.locator(`[data-topic="${long.topicId}"]`).click()
  const toEnd = page.getByRole('button', { name: 'Go to the latest message' })
  await page.getByRole('group', { name: 'Messages' }).waitFor()
  if (await toEnd.isVisible()) await toEnd.click()
  await page.locator(`[data-message-id="${long.lastMessageId}"]`).waitFor()
}

async function measureOpening(): Promise<number> {
  const times: number[] = []
  for (let round = 0; round < OPENINGS; round++) {
    await open(other)
    times.push(await open(long))
  }
  return median(times)
}

/** Turns the wheel up and answers how many of a hundred frames were missed, or by how much the text jumped at most. */
async function scroll(notches: number, pause: number): Promise<{ lost: number; jump: number }> {
  const view = (await page.getByRole('group', { name: 'Messages' }).locator('..').boundingBox())!
  await page.mouse.move(view.x + view.width / 2, view.y + view.height / 2)
  await page.evaluate(() => {
    const scroller = document.querySelector('[aria-label=Messages]')!.parentElement!
    const record = { frames: [] as number[], jump: 0, isOver: false }
    let seen: { element: Element; top: number } | undefined
    const look = (now: number) => {
      record.frames.push(now)
      // While the wheel turns up, no line may move up.
      if (seen?.element.isConnected) {
        const moved = seen.element.getBoundingClientRect().top - seen.top
        record.jump = Math.max(record.jump, -moved)
      }
      const edge = scroller.getBoundingClientRect()
      const element = document.elementFromPoint(edge.left + edge.width / 2, edge.top + edge.height / 2)!
      seen = element.closest('[data-message-key]')
        ? { element, top: element.getBoundingClientRect().top }
        : undefined
      if (!record.isOver) requestAnimationFrame(look)
    }
    Object.assign(window, { record })
    requestAnimationFrame(look)
  })
  for (let notch = 0; notch < notches; notch++) {
    void page.mouse.wheel(0, -100)
    await page.waitForTimeout(pause)
  }
  const { frames, jump } = await page.evaluate(() => {
    const { record } = window as unknown as { record: { frames: number[]; jump: number; isOver: boolean } }
    record.isOver = true
    return record
  })
  // After turns that overlap, as no real wheel sends them, the browser waits for more in each frame, and draws it too late.
  // A single one, up to its end, brings it back.
  await page.mouse.wheel(0, -100)
  await page.waitForTimeout(500)
  const took = frames.at(-1)! - frames[0]!
  const due = Math.round(took / (1000 / 60))
  return { lost: (100 * Math.max(0, due - (frames.length - 1))) / due, jump }
}

/** From Enter until the question stands in the conversation. */
async function measureSending(): Promise<number> {
  await openAtEnd()
  await page.getByRole('textbox', { name: 'Type a message' }).fill('Hello')
  await page.evaluate(() => {
    const isThere = () =>
      [...document.querySelectorAll('[aria-label=Messages] article')].some(({ textContent }) =>
        textContent.includes('Hello'),
      )
    const measure = () => {
      const start = performance.now()
      const look = () => {
        if (isThere()) Object.assign(window, { sentAfter: performance.now() - start })
        else requestAnimationFrame(look)
      }
      look()
    }
    addEventListener('keydown', measure, { capture: true, once: true })
  })
  await page.keyboard.press('Enter')
  const shown = await page.waitForFunction(() => (window as unknown as { sentAfter?: number }).sentAfter)
  return (await shown.jsonValue())!
}

async function measureTyping(): Promise<number> {
  await openAtEnd()
  await page.getByRole('textbox', { name: 'Type a message' }).fill('Go on')
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: 'Stop' }).waitFor()
  await page.getByRole('textbox', { name: 'Type a message' }).focus()
  const times = await typeLetters(page, 'x'.repeat(LETTERS))
  await page.keyboard.press('Escape')
  return median(times)
}

let jump = 0
const scrolling = (name: string, notches: number, pause: number, target: number): Benchmark => ({
  name: `frames lost while ${MESSAGES} messages are scrolled up ${name}`,
  unit: '%',
  target,
  async run() {
    await open(other)
    await openAtEnd()
    const result = await scroll(notches, pause)
    jump = Math.max(jump, result.jump)
    return result.lost
  },
})

export const benchmarks: Benchmark[] = [
  {
    name: `opening a conversation of ${MESSAGES} messages and 200 MB until its end is seen (median)`,
    unit: 'ms',
    target: 500,
    run: measureOpening,
  },
  scrolling('slowly', 60, 50, 4),
  scrolling('fast', 400, 8, 7),
  { name: 'the farthest that a line jumped meanwhile', unit: 'px', target: 1, run: async () => jump },
  {
    name: `sending there until the question is seen`,
    unit: 'ms',
    target: 100,
    run: measureSending,
  },
  {
    name: 'from a key to its letter in the composer while an answer comes there (median)',
    unit: 'ms',
    target: 16,
    run: measureTyping,
  },
  {
    name: `opening one of ${MOST_MESSAGES} messages`,
    unit: 'ms',
    target: 500,
    run: () => open(longest),
  },
]
