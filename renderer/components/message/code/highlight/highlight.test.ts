import github from 'shiki/themes/github-light.mjs'
import typescript from 'shiki/langs/typescript.mjs'
import { expect, it, vi } from 'vitest'

import { ExpiringCache } from './ExpiringCache'
import { LineHighlighter } from './LineHighlighter'
import { TokenizerPool } from './TokenizerPool'
import { applyHighlight, type HighlightChunkResult, type TokenLine } from './types'

const CODE = `const text = \`several
lines \${name} and
\` // a comment

/* one that
   goes on */
export function add(a: number) {
  return a + 1
}`
const names = { callerId: 'a', language: 'typescript', theme: 'github-light' }

const pool = new TokenizerPool()
pool.load(typescript, [github])
const whole = (code: string) => pool.highlight({ ...names, callerId: 'whole', start: 0, chunk: code })!.lines
const textOf = (lines: TokenLine[]) =>
  lines.map((line) => line.map(({ content }) => content).join('')).join('\n')

it.each([1, 7, 40])('colours code that comes in pieces of %i as it colours the whole', (size) => {
  let lines: TokenLine[] = []
  for (let start = 0; start < CODE.length; start += size) {
    const result = pool.highlight({ ...names, start, chunk: CODE.slice(start, start + size) })!
    expect(result.recall).toBe(start === 0 ? 0 : 1)
    lines = applyHighlight(lines, result)
    expect(textOf(lines)).toBe(CODE.slice(0, start + size))
  }
  expect(lines).toEqual(whole(CODE))
})

it('colours each piece right when preparing the grammar for it has taken all its time', () => {
  const expected = whole(CODE)
  let lines: TokenLine[] = []
  for (let start = 0; start < CODE.length; start += 40) {
    let time = 0
    let looks = 0
    const clock = vi.spyOn(Date, 'now').mockImplementation(() => (time += looks++ < 5 ? 2000 : 0))
    const chunk = CODE.slice(start, start + 40)
    lines = applyHighlight(lines, pool.highlight({ ...names, start, chunk })!)
    clock.mockRestore()
  }
  expect(lines).toEqual(expected)
})

it('makes no ten thousands of elements of a program in one line, and leaves none of it out', () => {
  const code = 'a("b")+'.repeat(4000)
  const lines = whole(code)
  expect(lines[0]!.length).toBeLessThan(6000)
  expect(textOf(lines)).toBe(code)
})

it('refuses to go on with a text that it has not read up to there', () => {
  pool.highlight({ ...names, start: 0, chunk: 'const a' })
  expect(pool.highlight({ ...names, start: 3, chunk: ' = 1' })).toBeUndefined()
  pool.cleanup('a')
  expect(pool.highlight({ ...names, start: 7, chunk: ' = 1' })).toBeUndefined()
})

it('asks for one piece at a time, always for the latest text, and for all of it anew after a reset', async () => {
  const asked: string[] = []
  const answers: ((result: HighlightChunkResult) => void)[] = []
  const shown: TokenLine[][] = []
  const highlighter = new LineHighlighter(
    (code) => {
      asked.push(code)
      return new Promise((resolve) => answers.push(resolve))
    },
    (lines) => shown.push(lines),
  )
  const answer = async (content: string) => {
    await vi.waitFor(() => expect(answers.length).toBeGreaterThan(0))
    answers.shift()!({ lines: [[{ content }]], recall: -1 })
  }
  highlighter.highlightLines(['a'])
  highlighter.highlightLines(['a', 'b'])
  highlighter.highlightLines(['a', 'b', 'c'])
  await answer('first')
  // The theme changes while an answer is on its way.
  await vi.waitFor(() => expect(asked).toEqual(['a', 'a\nb\nc']))
  highlighter.reset()
  await answer('old theme')
  await answer('new theme')
  await vi.waitFor(() => expect(shown.at(-1)).toEqual([[{ content: 'new theme' }]]))
  expect(asked).toEqual(['a', 'a\nb\nc', 'a\nb\nc'])
  expect(shown).not.toContainEqual([[{ content: 'old theme' }]])
})

it('goes through a long text no further when nobody looks any more', async () => {
  const asked: string[] = []
  const highlighter = new LineHighlighter(
    async (code) => {
      asked.push(code)
      return { lines: [], recall: 0 }
    },
    () => {},
  )
  const lines = Array<string>(1000).fill('a')
  highlighter.highlightLines(lines)
  highlighter.stop()
  await new Promise((resolve) => setTimeout(resolve))
  expect(asked).toHaveLength(1)
  highlighter.highlightLines(lines)
  await vi.waitFor(() => expect(asked.at(-1)).toHaveLength(1999))
})

it('forgets what is old, and what was not used for longest when there is too much', () => {
  let now = 0
  const cache = new ExpiringCache<number>({ max: 2, ttl: 10 }, () => now)
  cache.set('a', 1)
  cache.set('b', 2)
  cache.get('a')
  cache.set('c', 3)
  expect(['a', 'b', 'c'].map((key) => cache.get(key))).toEqual([1, undefined, 3])
  now = 5
  cache.get('a')
  now = 12
  expect(['a', 'c'].map((key) => cache.get(key))).toEqual([1, undefined])
})
