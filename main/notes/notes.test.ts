import { mkdirSync, readdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import path from 'node:path'

import { type AbsoluteFilePath, createFilePathHandle } from '@shared/data/file'
import { type TestApp, testApp } from '@tests/support/testApp'
import { afterEach, beforeEach, expect, it } from 'vitest'

import { application } from '../core/application'
import { readFileVersion } from '../core/atomicFiles/fileVersion'
import { IpcApiService } from '../core/ipc/IpcApiService'
import { renameTo } from '../files/personalFiles'
import { WindowManager } from '../services/windows/WindowManager'
import { createNote, importNotes, storeLast } from './noteFiles'
import { notesHandlers } from './notesHandlers'
import { NotesService } from './NotesService'
import { NoteSearch } from './searchNotes'
import { UnsavedTexts } from './unsavedTexts'

let app: TestApp<{}>
beforeEach(async () => {
  app = await testApp({ services: {} })
  mkdirSync(at())
})
afterEach(() => app.stop())

const at = (name = '') => path.join(app.folder, 'my notes', name)
function put(name: string, text: string, daysOld = 100): void {
  mkdirSync(path.dirname(at(name)), { recursive: true })
  writeFileSync(at(name), text)
  const time = Date.now() / 1000 - daysOld * 24 * 60 * 60
  utimesSync(at(name), time, time)
}

it('finds notes by name and text, best first, with the place of each match', async () => {
  put('Plan.md', 'a plan\nplans, Plan')
  put('sub/Other.markdown', 'the long plan of all')
  put('New.md', 'plan', 0)
  put('Planet.md', 'nothing')
  put('text.txt', 'plan')
  const search = new NoteSearch()
  const { hits } = await search.search(at(), 'plan')
  expect(hits.map((hit) => [path.basename(hit.path), hit.matchType, Math.round(hit.score)])).toEqual([
    ['Plan.md', 'both', 306],
    ['Planet.md', 'filename', 100],
    ['New.md', 'content', 12],
    ['Other.markdown', 'content', 2],
  ])
  expect(hits[0]!.matches.map(({ lineNumber }) => lineNumber)).toEqual([1, 2, 2])
  expect(hits[3]!.matches).toEqual([
    {
      lineNumber: 1,
      lineContent: 'the long plan of all',
      context: '...g plan of all',
      matchStart: 5,
      matchEnd: 9,
    },
  ])
  put('Cafe\u0301.md', '') // As macOS stores names.
  expect((await search.search(at(), 'caf\u00E9')).hits).toHaveLength(1)
  put('Trip.md', 'Un hôtel à 5 €/nuit (+ taxe) [x] -a & b ~ #1')
  for (const words of ['hotel a 5', '€/nuit (+', '[x] -A', '& b ~ #']) {
    expect((await search.search(at(), words)).hits).toHaveLength(1)
  }
  // A pattern that is none still finds names.
  expect((await search.search(at(), 'Plan[', { useRegex: true })).hits).toEqual([])
  expect((await search.search(at(), 'a.{2}$', { useRegex: true })).hits).toHaveLength(1)
  expect((await search.search(at(), 'PLAN', { caseSensitive: true })).hits).toEqual([])
})

it('finds notes in old encodings', async () => {
  put('Old.md', '')
  writeFileSync(
    at('Old.md'),
    Buffer.from('Die T\xFCr \xF6ffnet sich, und die K\xFCche ist gr\xFCn.', 'latin1'),
  )
  put('New.md', 'Eine T\u00FCr')
  put('Other.md', 'Nichts: \u4F60\u597D \u20AC \u{1F600}')
  const { hits } = await new NoteSearch().search(at(), 't\u00FCr')
  const lines = hits.map(({ matches }) => matches[0]!.lineContent)
  expect(new Set(lines)).toEqual(new Set([expect.stringContaining('K\u00FCche'), 'Eine T\u00FCr']))
})

it('finds notes in folders whose names programs use, too', async () => {
  put('Target/Plan.md', 'a plan')
  put('private/Plan.md', 'a plan')
  put('node_modules/Plan.md', 'a plan')
  put('.gitignore', 'private/')
  const { hits } = await new NoteSearch().search(at(), 'plan')
  expect(hits.map((hit) => path.relative(at(), hit.path)).toSorted()).toEqual([
    path.join('Target', 'Plan.md'),
    path.join('private', 'Plan.md'),
  ])
})

it('ends a pattern that needs for ever when the next search comes', async () => {
  put('Long.md', `${'a'.repeat(40)}!`)
  const search = new NoteSearch()
  const endless = search.search(at(), '(a+)+$', { useRegex: true })
  await new Promise((resolve) => setTimeout(resolve, 300))
  expect((await search.search(at(), 'aaa')).hits).toHaveLength(1)
  expect((await endless).hits).toEqual([])
})

it('stores the last text in its file, or beside it when somebody else has written there', async () => {
  put('Plan.md', 'old')
  const file = createFilePathHandle(at('Plan.md')) as { path: AbsoluteFilePath }
  const bytes = (text: string) => new TextEncoder().encode(text)
  const expectedVersion = await readFileVersion(file.path)
  // What the window was just storing is its own, and no foreign text.
  put('Plan.md', 'new')
  const last = { path: file.path, data: bytes('newer'), expectedVersion }
  expect(await storeLast({ ...last, underway: bytes('new') })).toBe(file.path)
  expect(await storeLast({ ...last, data: bytes('mine') })).toBe(at('Plan1.md'))
  expect(readdirSync(at()).map((name) => readFileSync(at(name), 'utf8'))).toEqual(['newer', 'mine'])
  // The disk with the notes was unplugged.
  rmSync(at(), { recursive: true })
  writeFileSync(path.resolve(at()), '')
  const place = await storeLast({ ...last, data: bytes('late') })
  const notes = application.getPath('feature.notes.data')
  expect(place).toBe(path.join(notes, 'Plan.md'))
  // Where a program lies, a note would be in the way.
  const program = path.join(notes, 'program/sum.py') as AbsoluteFilePath
  mkdirSync(path.dirname(program))
  writeFileSync(program, 'theirs')
  expect(await storeLast({ path: program, data: bytes('mine') })).toBe(path.join(notes, 'sum.py.md'))
  expect(readFileSync(program, 'utf8')).toBe('theirs')
})

it('stores the last text in its file when that got another name and folder at the same moment', async () => {
  const running = await testApp({ services: { WindowManager, IpcApiService } })
  put('House/Costs.md', 'old')
  const file = at('House/Costs.md') as AbsoluteFilePath
  const last = {
    path: file,
    data: new TextEncoder().encode('new'),
    expectedVersion: await readFileVersion(file),
  }
  await renameTo(file, 'Budget', 'file')
  await renameTo(at('House'), 'Home', 'directory')
  expect(await storeLast(last)).toBe(at('Home/Budget.md'))
  expect(readFileSync(at('Home/Budget.md'), 'utf8')).toBe('new')
  expect(readdirSync(at(), { recursive: true })).toEqual(['Home', path.join('Home', 'Budget.md')])
  await running.stop()
})

it('has the last text stored when the program ends in the same moment', async () => {
  put('Plan.md', 'old')
  const file = at('Plan.md') as AbsoluteFilePath
  const draft = {
    path: file,
    data: new TextEncoder().encode('new'),
    expectedVersion: await readFileVersion(file),
  }
  const ending = await testApp({ services: { WindowManager, NotesService } })
  void notesHandlers['notes.store_last'](draft, { senderId: null })
  await ending.stop()
  expect(readFileSync(file, 'utf8')).toBe('new')
})

it('gives notes names with which they are shown', async () => {
  mkdirSync(at(), { recursive: true })
  const names = []
  for (const title of ['字'.repeat(100), '字'.repeat(100), '.NET', 'Trip: 9:30 / "who"?', '¿Qué?', '??']) {
    names.push(path.basename(await createNote(at(), title, '')))
  }
  expect(names).toEqual([
    `${'字'.repeat(84)}.md`,
    `${'字'.repeat(83)}1.md`,
    '_NET.md',
    'Trip – 9.30 - who.md',
    'Qué.md',
    '__.md',
  ])
})

it('takes files over with the folders in which they were picked, and never out of the notes folder', async () => {
  put('from/a.md', 'a')
  put('from/b.markdown', 'b')
  const files = [
    { path: at('from/a.md'), place: 'Trip/Photos' },
    { path: at('from/b.markdown'), place: '../..' },
    { path: at('from/missing.md'), place: '' },
  ]
  expect(await importNotes(at('to'), files)).toBe(1)
  const imported = readdirSync(at('to'), { recursive: true, encoding: 'utf8' })
  expect(imported.filter((name) => name.endsWith('.md')).toSorted()).toEqual([
    path.join('Trip', 'Photos', 'a.md'),
    path.join('untitled', 'untitled', 'b.md'),
  ])
})

it('makes a note of a text that had no place in its file when its window went', async () => {
  put('Plan.md', 'theirs')
  const text = { path: at('Plan.md') as AbsoluteFilePath, data: new TextEncoder().encode('mine') }
  const [id, other] = ['6a0c2c3e-5d1e-4f0a-9d5c-0f1f5a3f7b11', '6a0c2c3e-5d1e-4f0a-9d5c-0f1f5a3f7b12']
  const running = new UnsavedTexts()
  await running.keep('hung', id, { ...text, data: new TextEncoder().encode('earlier') })
  await running.keep('hung', id, text)
  await running.keep('hung', other, text)
  await running.forget(other, async () => {}) // The person has chosen.
  expect(await running.recover('new', () => true)).toEqual([])
  // The program was killed, too.
  expect(await new UnsavedTexts().recover('new', () => false)).toEqual([at('Plan1.md')])
  expect(await running.recover('new', () => false)).toEqual([])
  expect(readdirSync(at()).map((name) => readFileSync(at(name), 'utf8'))).toEqual(['theirs', 'mine'])
})
