import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { expect, it, vi } from 'vitest'

import { DataExtractor, parseValue } from './DO-NOT-USE-extract-inventory.ts'
import { DataValidator } from './DO-NOT-USE-validate-consistency.ts'

it('finds what a made-up tree stores, and which decisions are missing', () => {
  const folder = mkdtempSync(join(tmpdir(), 'vorelith-inventory-'))
  vi.spyOn(console, 'log').mockReturnValue()
  const put = (file: string, text: string) => {
    mkdirSync(dirname(join(folder, file)), { recursive: true })
    writeFileSync(join(folder, file), text)
  }
  put(
    'src/renderer/store/look.ts',
    'export interface LookState {\n  theme: string\n  zoom?: number\n}\n' +
      "const initialState: LookState = {\n  theme: 'dark',\n  zoom: 1.5\n}\n",
  )
  put('src/main/services/ConfigManager.ts', "export enum ConfigKeys {\n  Language = 'language',\n}")
  put('src/renderer/databases/index.ts', "files: EntityTable<FileType, 'id'>\n")
  put('src/a.ts', "localStorage.getItem('seen'); db.settings.put({ id: 'pair', value })")
  const kept = { originalKey: 'theme', type: 'string', defaultValue: 'dark', category: 'preferences' }
  const redux = { look: [{ ...kept, status: 'classified', targetKey: 'theme' }] }
  put('data/classification.json', JSON.stringify({ metadata: {}, classifications: { redux } }))

  const extractor = new DataExtractor(folder)
  extractor.dataDir = join(folder, 'data')
  extractor.modules = { look: { file: 'look.ts', interface: 'LookState' } }
  extractor.extract()
  const inventory = JSON.parse(readFileSync(join(folder, 'data/inventory.json'), 'utf8')) as object
  expect(inventory).toMatchObject({
    redux: {
      look: { theme: { type: 'string', defaultValue: 'dark' }, zoom: { type: 'number', defaultValue: 1.5 } },
    },
    electronStore: { Language: { enum: 'ConfigKeys.Language' } },
    localStorage: { seen: { file: join('src', 'a.ts') } },
    dexieSettings: { pair: { type: 'unknown' } },
    dexie: { files: { schema: null } },
  })

  const validator = new DataValidator()
  validator.dataDir = extractor.dataDir
  expect(validator.validate().map(({ type, key }) => `${type} ${key}`)).toEqual([
    'missing_classification dexie.files',
    'naming_inconsistency theme',
  ])
  expect(readFileSync(join(folder, 'validation-report.md'), 'utf8')).toContain('### Total Items: 5')
  rmSync(folder, { recursive: true })
})

it.each([
  ['-3', -3],
  ['.5', 0.5],
  ["'x'", 'x'],
  ["['a', 'b']", ['a', 'b']],
  ['someCall()', 'someCall()'],
])('reads %s', (text, value) => expect(parseValue(text)).toEqual(value))
