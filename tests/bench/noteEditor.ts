import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'

import { openRoute } from '../support/longChats'
import { measureWork } from '../support/measureWork'
import { startApp } from '../support/startApp'
import { getLateShare, typeLetters } from '../support/typeLetters'
import type { Benchmark } from './types'

const BLOCKS_OF_CODE = 100
const CHARACTERS = 1_000_000
const LETTERS = 60

const folder = mkdtempSync(path.join(os.tmpdir(), 'vorelith-note-'))
process.once('exit', () => rmSync(folder, { recursive: true, force: true }))
const notes = path.join(folder, 'userData/Data/Notes')
mkdirSync(notes, { recursive: true })
writeFileSync(path.join(notes, 'Long.md'), writeLongNote())

const app = await startApp({ folder })
process.once('exit', () => process.kill(app.pid))
const { page } = app
const workOf = await measureWork(page)

function writeLongNote(): string {
  const sentence =
    'Some **bold** text with a [link](https://example.com) and `code`, which goes on for a while. '
  const code = `\`\`\`ts\n${'const answer = ask(question, 12) // at once\n'.repeat(100)}\`\`\``
  const list = '- one\n- two\n  - three'
  const rest = CHARACTERS / BLOCKS_OF_CODE - code.length
  const text = `${sentence.repeat(5)}\n\n`.repeat(Math.floor(rest / (5 * sentence.length)))
  return Array.from(
    { length: BLOCKS_OF_CODE },
    (_, part) => `## Part ${part}\n\n${text}${code}\n\n${list}\n`,
  ).join('\n')
}

/** In the middle of the note, beside code that is coloured. */
async function openNote(): Promise<void> {
  await page.evaluate(() => window.api.preference.set('app.onboarding.provider_setup.status', 'completed'))
  await page.getByRole('tab').first().waitFor()
  await openRoute(page, '/app/notes')
  await page.getByText('Long', { exact: true }).first().click()
  // As it is so long, it opens in the quicker view.
  await page.getByRole('button', { name: 'Markdown', pressed: true }).click()
  const heading = page.getByRole('heading', { name: 'Part 50' })
  await heading.waitFor({ timeout: 60_000 })
  await heading.scrollIntoViewIfNeeded()
  await page.waitForTimeout(3000)
  await heading.locator('xpath=following-sibling::p[1]').click()
  await page.keyboard.type('x', { delay: 500 })
}

await openNote()

export const benchmarks: Benchmark[] = [
  {
    name: `work for a letter in a note of 1 MB with ${BLOCKS_OF_CODE} blocks of code`,
    unit: 'ms',
    target: 16,
    run: async () => (await workOf(() => page.keyboard.type('x'.repeat(LETTERS), { delay: 50 }))) / LETTERS,
  },
  {
    name: 'letters there that the next frame does not show yet',
    unit: '%',
    target: 5,
    run: async () => getLateShare(await typeLetters(page, 'x'.repeat(3 * LETTERS))),
  },
]
