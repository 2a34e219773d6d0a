import { startModelServer } from '../modelServer'
import { prepareChats } from '../support/longChats'
import { measureWork } from '../support/measureWork'
import { median } from '../support/median'
import { startApp } from '../support/startApp'
import type { Benchmark } from './types'

const CHARACTERS = 10_000
const TOKENS = 20
const LETTERS = 60
const OPENINGS = 9

const server = await startModelServer({ reply: () => 'A title' })
const app = await startApp()
process.once('exit', () => process.kill(app.pid))
const { page } = app
const chats = await prepareChats(page, server.url)
const topics = [await chats.write('One', 20), await chats.write('Other', 20)]
// The one that is open can't be opened.
await chats.write('Open', 0)
await page.reload()

const workOf = await measureWork(page)

/** Opens a topic and waits until its composer has the cursor. */
const open = (topicId: string): Promise<void> =>
  page.evaluate(async (topic) => {
    const frame = () => new Promise(requestAnimationFrame)
    const row = () => document.querySelector<HTMLElement>(`[data-topic="${topic}"]`)
    while (!row()) await frame()
    if (row()!.getAttribute('aria-current') === 'page') return
    const before = document.querySelector('.ProseMirror')
    row()!.click()
    const isReady = () =>
      document.activeElement?.matches('.ProseMirror') === true && document.activeElement !== before
    while (!isReady()) await frame()
  }, topicId)

async function measureOpening(): Promise<number> {
  const times: number[] = []
  for (let round = 0; round < OPENINGS; round++) {
    times.push(await workOf(() => open(topics[round % 2]!.id)))
    await page.waitForTimeout(300)
  }
  return median(times)
}

async function measureTyping(): Promise<number> {
  const [{ id }, other] = topics as [(typeof topics)[0], (typeof topics)[0]]
  await open(other.id)
  const line = `${'A line of a long draft. '.repeat(4)}\n`
  const text = line.repeat(Math.ceil(CHARACTERS / line.length)).slice(0, CHARACTERS)
  const tokens = Array.from({ length: TOKENS }, (_, index) => ({
    id: `folder:${index}`,
    kind: 'folder',
    label: `Folder ${index}`,
    index,
    textOffset: (index * CHARACTERS) / TOKENS,
  }))
  await page.evaluate(
    ([key, draft]) => localStorage.setItem(key!, draft!),
    [`zentri.draft.${id}`, JSON.stringify({ text, tokens })],
  )
  await open(id)
  await page.waitForTimeout(500)
  return (await workOf(() => page.keyboard.type('x'.repeat(LETTERS), { delay: 50 }))) / LETTERS
}

export const benchmarks: Benchmark[] = [
  {
    name: 'work from a click on a topic until its composer can be written in (median)',
    unit: 'ms',
    target: 100,
    run: measureOpening,
  },
  {
    name: `work for a letter in a draft of ${CHARACTERS} characters and ${TOKENS} tokens`,
    unit: 'ms',
    target: 16,
    run: measureTyping,
  },
]
