import { DefaultPreferences } from '@shared/data/preference'
import { execFileSync } from 'node:child_process'
import { cpSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { runInThisContext } from 'node:vm'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'

import { BootConfigGenerator } from './generate-boot-config.ts'
import { SimpleMappingGenerator } from './generate-migration.ts'
import { PreferencesGenerator } from './generate-preferences.ts'
import { DATA_DIR } from './lib/classificationUtils.ts'
import { formatDefaultValue } from './lib/sourceText.ts'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'vorelith-classify-'))
  vi.spyOn(console, 'log').mockReturnValue()
})
afterEach(() => rmSync(folder, { recursive: true }))

/** Runs a generator on data of the test's own, or on a copy of the real ones. */
function generate(Generator: typeof PreferencesGenerator | typeof BootConfigGenerator, data?: object) {
  if (data) {
    for (const [name, content] of Object.entries(data)) {
      writeFileSync(join(folder, `${name}.json`), JSON.stringify(content))
    }
  } else cpSync(DATA_DIR, folder, { recursive: true })
  const generator = new Generator()
  generator.dataDir = folder
  generator.outputFile = join(folder, 'out', 'schema.ts')
  generator.generate()
  return readFileSync(generator.outputFile, 'utf8')
}

const setting = (originalKey: string, targetKey: string, more: object = {}) => ({
  originalKey,
  targetKey,
  type: 'string',
  defaultValue: originalKey,
  category: 'preferences',
  status: 'classified',
  ...more,
})

it.each([
  ['preferences', PreferencesGenerator],
  ['boot configuration', BootConfigGenerator],
])('the committed schema of the %s is what its data give', (_, Generator) => {
  const format = (text: string) => {
    const oxfmt = join(import.meta.dirname, '../../../node_modules/.bin/oxfmt')
    return execFileSync(oxfmt, ['--stdin-filepath=schema.ts'], { input: text, encoding: 'utf8' })
  }
  const committed = readFileSync(new Generator().outputFile, 'utf8')
  expect(format(generate(Generator))).toBe(format(committed))
})

it('every preference has a valid key', () => {
  for (const key of Object.keys(DefaultPreferences.default)) {
    expect(key).toMatch(/^[a-z][a-z0-9_]*(\.[a-z][a-z0-9_]*)+$/)
  }
})

describe('the preferences', () => {
  it('come from groups and several sources, changed by the definitions', () => {
    const group = { ...setting('display', 'never.taken'), children: [setting('font', 'ui.font')] }
    const text = generate(PreferencesGenerator, {
      classification: {
        classifications: {
          electronStore: { window: [setting('Theme', 'ui.theme'), setting('old', 'ui.old')] },
          redux: {
            settings: [setting('theme', 'ui.theme'), group, setting('x', 'ui.x', { status: 'pending' })],
            llm: [setting('theme', 'ui.theme')],
          },
        },
      },
      'target-key-definitions': {
        definitions: [
          { targetKey: 'ui.old', type: 'string', defaultValue: '', status: 'pending' },
          { targetKey: 'a.new', type: 'unknown', defaultValue: 5, status: 'classified' },
          { targetKey: 'ui.font', type: 'string', defaultValue: null, status: 'classified', source: 'page' },
        ],
      },
    })
    const [types = '', defaults = ''] = text.split('export const DefaultPreferences')
    expect(types.match(/(?<= {4})(\/\/|').*/g)).toEqual([
      '// target-key-definitions/complex/complex',
      "'a.new': number",
      '// target-key-definitions/page/page',
      "'ui.font': string | null",
      '// redux/settings/theme',
      "'ui.theme': string",
    ])
    expect(defaults.match(/'.*'.*/g)).toEqual([
      "'default': {",
      "'a.new': 5,",
      "'ui.font': null,",
      "'ui.theme': 'theme'",
    ])
  })

  it.each([
    ['string', null, 'string | null'],
    ['string', 'VALUE: null', 'string | null'],
    ['number[]', null, 'number[] | null'],
    ['array', [1, 2], 'number[]'],
    ['array', [null], 'object[]'],
    ['array', [], 'unknown[]'],
    ['array', null, 'unknown[] | null'],
    ['object', {}, 'Record<string, unknown>'],
    ['PreferenceTypes.ThemeMode', 'dark', 'PreferenceTypes.ThemeMode'],
    ['unknown', 'text', 'string'],
    ['', [1], 'unknown[]'],
    ['unknown', {}, 'Record<string, unknown>'],
    ['unknown', null, 'unknown | null'],
    ['unknown', 'VALUE: TRANSLATE_PROMPT', 'unknown'],
  ])('declared as "%s" with the default %j have the type %s', (declared, value, type) => {
    expect(new PreferencesGenerator().mapType(declared, value)).toBe(type)
  })

  it('have defaults that read back as they were', () => {
    const value = {
      plain: "it's",
      'with-hyphen': 'C:\\temp\\"new"\nline\t\u2028',
      1: [true, null, -0.5, {}],
      nested: { a: { b: [[]] } },
    }
    expect(runInThisContext(`(${formatDefaultValue(value)})`)).toEqual(value)
    expect(formatDefaultValue({ a: 1, b: [true, null], c: 'VALUE: NAME' })).toBe(
      '{ a: 1, b: [true, null], c: NAME }',
    )
  })
})

describe('the boot configuration', () => {
  const generateWith = (...items: object[]) =>
    generate(BootConfigGenerator, { classification: { classifications: { electronStore: { x: items } } } })

  it('takes simple types from the classification', () => {
    const item = setting('flag', 'app.flag', {
      category: 'bootConfig',
      type: 'boolean',
      defaultValue: 'VALUE: false',
    })
    const text = generateWith(item)
    expect(text).toContain("// electronStore/x/flag\n  'app.flag': z.boolean(),")
    expect(text).toContain("'app.flag': false,")
  })

  it.each([
    ['a type without a validator', { type: 'array' }, 'app.flag has the type "array"'],
    [
      'a key that is also a manual one',
      { targetKey: 'app.user_data_path' },
      'both classified and a manual item',
    ],
  ])('refuses %s and leaves the file alone', (_, more, message) => {
    const item = setting('flag', 'app.flag', { category: 'bootConfig', ...more })
    expect(() => generateWith(item)).toThrow(message)
    expect(existsSync(join(folder, 'out'))).toBe(false)
  })
})

it('writes one place for each old setting, and the better one of two', () => {
  const settings = [{ originalKey: 'display', children: [setting('a', 'ui.a'), setting('b', 'ui.b')] }]
  const classifications = {
    electronStore: { main: [setting('a', 'ui.a'), setting('flag', 'app.flag', { category: 'bootConfig' })] },
    redux: { settings },
  }
  writeFileSync(join(folder, 'classification.json'), JSON.stringify({ classifications }))
  const generator = new SimpleMappingGenerator()
  generator.dataDir = generator.outputDir = folder
  generator.generate()
  const read = (name: string) => readFileSync(join(folder, `${name}.ts`), 'utf8')
  const preferences = read('PreferencesMappings')
  expect(preferences).toContain(
    "{ 'settings': [{ originalKey: 'display.a', targetKey: 'ui.a' }, { originalKey: 'display.b', targetKey: 'ui.b' }] }",
  )
  expect(preferences).toContain('ELECTRON_STORE_MAPPINGS: readonly SettingMapping[] = []')
  expect(read('BootConfigMappings')).toContain("[{ originalKey: 'flag', targetKey: 'app.flag' }]")
})
