import '../testing'

import { expect, it } from 'vitest'

import { getFilesFromDropEvent } from './droppedFiles'
import { getFileIconName } from './fileIcons'
import {
  isInlineFilePath,
  normalizeInlineFilePath,
  resolveInlineFilePath,
  setInlineFilePathHomePath,
} from './inlineFilePath'

it('tells paths in a sentence from other words', () => {
  const paths = [
    '/etc/hosts',
    '/Users/a/project/',
    './a',
    '../a/b/',
    '~/a.md',
    '~\\Documents\\x.txt',
    'src/a.py',
    'src/a.py:10:2',
    'a.test.js:4',
  ]
  const others = [
    '/etc',
    '//srv/x',
    './',
    'src/a',
    'a.py',
    'README.md',
    'example.com:443',
    'https://a.example/b.html',
    'C:\\x\\y.txt',
    '',
  ]
  expect(paths.filter((path) => !isInlineFilePath(path))).toEqual([])
  expect(others.filter(isInlineFilePath)).toEqual([])
  expect(['`src/a.py:12`,', '(./notes/x.md).', '"src/a.py"'].map(normalizeInlineFilePath)).toEqual([
    'src/a.py',
    './notes/x.md',
    'src/a.py',
  ])
  setInlineFilePathHomePath(' /Users/a/ ')
  expect(resolveInlineFilePath('~/a.md')).toBe('/Users/a/a.md')
  setInlineFilePathHomePath(undefined)
  expect(resolveInlineFilePath('~/a.md')).toBe('~/a.md')
})

it('knows files by name, then by two endings, then by one', () => {
  const names = ['a/b/Dockerfile', 'x.TAR.GZ', 'a.test.ts', 'a/', '', 'x.unknown']
  expect(names.map(getFileIconName)).toEqual([
    'file-cog',
    'file-archive',
    'file-code',
    'file',
    'file',
    'file',
  ])
})

it('takes the files of a drop that can be had, in their order', async () => {
  window.api.file = {
    getPathForFile: ({ name }: File) => Promise.resolve(name === 'b' ? '' : `/${name}`),
    get: (path: string) => (path === '/d' ? Promise.reject(new Error('gone')) : Promise.resolve({ path })),
  } as unknown as typeof window.api.file
  const drop = (dataTransfer: object) => getFilesFromDropEvent({ dataTransfer: dataTransfer as DataTransfer })
  const files = ['a', 'b', 'c', 'd'].map((name) => new File([], name))
  expect(await drop({ files })).toEqual([{ path: '/a' }, { path: '/c' }])
  const item = (text: string) => ({
    items: [{ type: 'codefiles', getAsString: (tell: (value: string) => void) => tell(text) }],
  })
  expect(await drop(item('["/x","/d"]'))).toEqual([{ path: '/x' }])
  expect(await drop(item('{'))).toEqual([])
  expect(await drop({})).toEqual([])
})
