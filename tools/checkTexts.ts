import { globSync, readFileSync } from 'node:fs'
import path from 'node:path'

const find = (pattern: string): string[] =>
  globSync(pattern).map((file) => file.replaceAll(path.sep, path.posix.sep))

/** Windows that open before the settings are known have texts of their own. */
const EARLY = /^renderer\/windows\/(?:relocation|migration)\//

/** Every translation key that the code uses must have an English text. */
const packs: { files: string[]; pack: string }[] = [
  {
    files: find('renderer/**/*.{ts,tsx}').filter((file) => !EARLY.test(file)),
    pack: 'renderer/i18n/locales/en-US.json',
  },
  ...['relocation', 'migration'].map((name) => ({
    files: find(`renderer/windows/${name}/**/*.{ts,tsx}`),
    pack: `renderer/windows/${name}/locales/en-US.json`,
  })),
  { files: find('main/**/*.ts'), pack: 'main/core/locales/en-US.json' },
]

/** `t('a.b')`, `tellFailure(error, 'a.b')` and `<Trans i18nKey="a.b">`; keys put together at run time can't be checked. */
const USE = /(?:\bt\(\s*|\btellFailure\(\w+,\s*|i18nKey=\{?)(['"])([\w-]+(?:\.[\w-]+)+)\1/g
const PLURALS = ['', '_one', '_other']

function keysOf(value: unknown, prefix = ''): string[] {
  if (typeof value !== 'object' || value === null) return [prefix]
  return Object.entries(value).flatMap(([key, inner]) => keysOf(inner, prefix ? `${prefix}.${key}` : key))
}

const missing: string[] = []
for (const { files, pack } of packs) {
  const texts = JSON.parse(readFileSync(pack, 'utf8')) as { translation?: unknown }
  const known = new Set(keysOf(texts.translation ?? texts))
  for (const file of files.filter((name) => !/\.test\.tsx?$/.test(name))) {
    for (const [, , key] of readFileSync(file, 'utf8').matchAll(USE)) {
      if (!PLURALS.some((plural) => known.has(key + plural))) missing.push(`${file}: ${key}`)
    }
  }
}

if (missing.length > 0) {
  console.error(`No English text for:\n  ${missing.join('\n  ')}`)
  process.exit(1)
}
