import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, it } from 'vitest'

import { completeTexts } from './texts.ts'

it('shows English where a language has no text yet, in all its plural forms', () => {
  const folder = path.join(mkdtempSync(path.join(tmpdir(), 'texts-')), 'locales')
  mkdirSync(folder)
  const write = (language: string, texts: object) =>
    writeFileSync(path.join(folder, `${language}.json`), JSON.stringify(texts))
  write('en-US', {
    common: { save: 'Save', ok: 'OK', files_one: 'One file', files_other: '{{count}} files' },
  })
  write('ru-RU', { common: { save: 'Сохранить' } })
  const load = completeTexts().load as (this: object, id: string) => string
  const texts = JSON.parse(load.call({ addWatchFile() {} }, path.join(folder, 'ru-RU.json'))) as unknown
  const many = '{{count}} files'
  expect(texts).toEqual({
    common: {
      save: 'Сохранить',
      ok: 'OK',
      files_one: 'One file',
      files_few: many,
      files_many: many,
      files_other: many,
    },
  })
})
