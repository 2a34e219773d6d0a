import { mkdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'

import { NoteSearch } from '@main/notes/searchNotes'
import { testApp } from '@tests/support/testApp'

import type { Benchmark } from './types'

const NOTES = 10_000
const app = await testApp({ services: {} })
const folder = path.join(app.folder, 'notes')

function writeNotes(): void {
  const words = 'house garden wall door window river bridge letter winter summer'.split(' ')
  for (let note = 0; note < NOTES; note += 1) {
    const below = path.join(folder, `Folder ${note % 100}`)
    mkdirSync(below, { recursive: true })
    const lines = Array.from({ length: 40 }, (_, line) =>
      Array.from(
        { length: 10 },
        (__, word) => words[(note * 7 + line * 3 + word * word) % words.length],
      ).join(' '),
    )
    const rare = note % 500 === 0 ? 'a lighthouse' : ''
    writeFileSync(path.join(below, `Note ${note}.md`), `# Note ${note}\n\n${lines.join('\n')}\n${rare}\n`)
  }
}

const search = new NoteSearch()
const figure = (what: string, keyword: string, useRegex = false): Benchmark => ({
  name: `${NOTES.toLocaleString('en')} notes searched for ${what}`,
  unit: 'ms',
  target: 300,
  async run() {
    if (!isWritten) writeNotes()
    isWritten = true
    // The first search starts the thread, as the first letter does for the person who types the word.
    await search.search(folder, 'light')
    const began = performance.now()
    const { hits } = await search.search(folder, keyword, { useRegex })
    if (hits.length === 0) throw new Error(`Nothing was found for ${what}`)
    return performance.now() - began
  },
})
let isWritten = false

export const benchmarks: Benchmark[] = [
  figure('a rare word', 'lighthouse'),
  figure('a word that is in all', 'garden'),
  figure('a pattern', 'light\\w+', true),
]
