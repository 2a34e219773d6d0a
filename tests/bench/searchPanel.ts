import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'

import { openDatabase } from '@main/data/db/connection'
import { applyMigrations } from '@main/data/db/migrations'

import { seedProfile } from '../../tools/seedProfile'
import { startModelServer } from '../modelServer'
import { askDataApi } from '../support/askDataApi'
import { prepareChats } from '../support/longChats'
import { startApp } from '../support/startApp'
import type { Benchmark } from './types'

const ROUNDS = 9
/** As a quick typist. */
const KEY_MS = 60

const folder = mkdtempSync(path.join(os.tmpdir(), 'vorelith-search-'))
process.once('exit', () => rmSync(folder, { recursive: true, force: true }))
const data = path.join(folder, 'userData/Data')
mkdirSync(data, { recursive: true })
const database = openDatabase(path.join(data, 'zentri-studio.sqlite'))
applyMigrations(database, path.resolve('migrations'))
seedProfile(database.$client, { messages: 100_000 })
database.$client.close()

const server = await startModelServer()
const app = await startApp({ folder })
process.once('exit', () => process.kill(app.pid))
await prepareChats(app.page, server.url)
for (let round = 0; round < ROUNDS; round++) {
  await askDataApi(app.page, 'POST', '/topics', { name: `What the model says ${round}` })
}

/** From the last key of a name until it alone is left of those that begin alike. */
async function measureAnswer(): Promise<number> {
  const { page } = app
  await page.getByRole('button', { name: 'Search chats and assistants' }).click()
  const field = page.getByRole('combobox', { name: 'Search' })
  const times: number[] = []
  for (let round = 0; round < ROUNDS; round++) {
    await field.fill('')
    await field.pressSequentially('What the model says ', { delay: KEY_MS })
    await page.getByRole('option', { name: 'What the model says' }).nth(4).waitFor()
    // Listens before the key is pressed; the handle keeps the promise from being waited for.
    const answer = await page.evaluateHandle(() => {
      const countNames = () => document.querySelectorAll('[role=option][id*="topic:"]').length
      const measure = async () => {
        const key = await new Promise<Event>((resolve) =>
          addEventListener('keydown', resolve, { once: true }),
        )
        while (countNames() !== 1) await new Promise(requestAnimationFrame)
        // The frame is drawn when the next one begins.
        return (await new Promise(requestAnimationFrame)) - key.timeStamp
      }
      return { time: measure() }
    })
    await page.keyboard.press(String(round))
    times.push(await answer.evaluate(({ time }) => time))
  }
  return times.toSorted((a, b) => a - b)[Math.floor(ROUNDS / 2)]!
}

export const benchmarks: Benchmark[] = [
  {
    name: 'The search answers a key press, with 100,000 messages',
    unit: 'ms',
    target: 100,
    run: measureAnswer,
  },
]
