import { expect, it } from 'vitest'

import { prepareCodeChanges } from './changes'
import { getExtensionByLanguage, getLanguageByFilePath, getNormalizedExtension } from './languages'

it.each([
  ['/notes/README.MD', 'Markdown'],
  ['ci.yml', 'YAML'],
  ['main.rs', 'Rust'],
  ['a.unheardOf', 'unheardof'],
  ['Makefile', 'makefile'],
  ['ends.with.', 'text'],
  [undefined, 'text'],
])('finds the language of %s', (path, language) => {
  expect(getLanguageByFilePath(path)).toBe(language)
})

it('finds the ending of a language by its name, another name, or not at all', () => {
  expect(['TypeScript', 'typescript', 'ts', 'Klingon'].map(getExtensionByLanguage)).toEqual([
    '.ts',
    '.ts',
    '.ts',
    '.Klingon',
  ])
})

it.each([
  ['.py', 'py'],
  ['.', '.'],
  ['SVG', 'xml'],
  ['graphviz', 'dot'],
  ['python', 'py'],
])('knows %s as %s', async (language, extension) => {
  expect(await getNormalizedExtension(language)).toBe(extension)
})

const apply = (text: string, changes: ReturnType<typeof prepareCodeChanges>) =>
  changes.reduceRight(
    (result, { from, to, insert }) => result.slice(0, from) + insert + result.slice(to),
    text,
  )

it('changes no more than what differs', () => {
  expect(prepareCodeChanges('a\nb\nc', 'a\nb\nc')).toEqual([])
  expect(prepareCodeChanges('one two three', 'one 2 three!')).toEqual([
    { from: 4, to: 7, insert: '2' },
    { from: 13, to: 13, insert: '!' },
  ])
  // The editor keeps line feeds, whatever the file has.
  expect(prepareCodeChanges('a\nb', 'a\r\nb\r\n')).toEqual([{ from: 3, to: 3, insert: '\n' }])
})

it('leads from any text to any other', () => {
  let seed = 7
  const random = (limit: number) => (seed = (seed * 48271) % 2147483647) % limit
  const text = (length: number) => Array.from({ length }, () => 'ab\n😀'.charAt(random(5))).join('')
  for (let round = 0; round < 300; round += 1) {
    const [before, after] = [text(random(40)), text(random(40))]
    expect(apply(before, prepareCodeChanges(before, after))).toBe(after)
  }
  const [long, other] = ['x'.repeat(3000) + 'end', 'y'.repeat(3000) + 'end']
  expect(prepareCodeChanges(long, other)).toEqual([{ from: 0, to: 3000, insert: 'y'.repeat(3000) }])
})
