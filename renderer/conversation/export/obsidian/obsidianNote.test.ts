import { expect, it } from 'vitest'
import { parse } from 'yaml'

import {
  convertToTreeData,
  OBSIDIAN_METHODS,
  toObsidianContent,
  toObsidianLink,
  transformObsidianFileName,
} from './obsidianNote'

it.each(['Plan: step 1', '[x] done', '#1', 'a\nb', 'Plain'])(
  'writes front matter that can be read: %j',
  (title) => {
    const values = { title, created: '2026-12-31', source: 'Vorelith', tags: 'a, b' }
    const content = toObsidianContent('# Text', OBSIDIAN_METHODS.NEW_OR_OVERWRITE, values)
    const [, matter, text] = /^---\n([^]*?)\n---\n([^]*)$/.exec(content)!
    expect([parse(matter!), text]).toEqual([{ ...values, tags: ['a', 'b'] }, '# Text'])
  },
)

it('leads to a note that the program and the system allow', () => {
  const place = { vault: 'My vault', folder: 'Inbox', title: 'a/b', processingMethod: '2' } as const
  expect(toObsidianLink(place)).toBe(
    'obsidian://new?file=Inbox%2Fab.md&vault=My%20vault&clipboard&prepend=true',
  )
  expect(toObsidianLink({ ...place, folder: 'Inbox/Note.md' })).toContain('file=Inbox%2FNote.md&')
  expect(['con', '...', 'a. '].map((name) => transformObsidianFileName(name, 'Windows'))).toEqual([
    '_con',
    'Untitled',
    'a',
  ])
})

it('shows folders whose parents are not listed, and notes below them', () => {
  const entry = (path: string, type: 'folder' | 'markdown') => ({ path, name: path.split('/').at(-1)!, type })
  const entries = [
    entry('x.md', 'markdown'),
    entry('a/b', 'folder'),
    entry('a/b/c.md', 'markdown'),
    entry('z/q.md', 'markdown'),
  ]
  const [root] = convertToTreeData(entries, 'Root')
  expect(root!.children!.map(({ value }) => value)).toEqual(['a', 'x.md', 'z/q.md'])
  expect(root!.children![0]!.children![0]!.children![0]!.value).toBe('a/b/c.md')
})
