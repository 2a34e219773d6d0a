import { existsSync, globSync, readFileSync } from 'node:fs'
import path from 'node:path'

import { appLanguageOptions } from '../shared/data/preference/languages.ts'
import { expectTexts, readProviderNames, readTexts, type Texts, withoutPlural } from './texts.ts'

/**
 * Checks the language packs. Every text that the code uses must stand in the English pack. In the others a text may be
 * missing until a package is made (`--complete`), and shows in English meanwhile; what is there needs the same variables
 * and tags. Texts that nothing seems to use are named, and are no fault: keys can be put together in ways that can't be
 * seen here.
 *
 *     npx node tools/checkTexts.ts [--complete]
 */

const find = (pattern: string): string[] =>
  globSync(pattern).map((file) => file.replaceAll(path.sep, path.posix.sep))

/** Windows that open before the settings are known have texts of their own. */
const EARLY = ['relocation', 'migration']
const isEarly = (file: string) => EARLY.some((name) => file.startsWith(`renderer/windows/${name}/`))

const rooms: { files: string[]; packs: string }[] = [
  {
    files: find('{renderer,shared}/**/*.{ts,tsx}').filter((file) => !isEarly(file)),
    packs: 'renderer/i18n/locales',
  },
  ...EARLY.map((name) => ({
    files: find(`renderer/windows/${name}/**/*.{ts,tsx}`),
    packs: `renderer/windows/${name}/locales`,
  })),
  { files: find('main/**/*.ts'), packs: 'main/core/locales' },
]

/**
 * `t('a.b')`, `tellFailure(error, 'a.b')`, `<Trans i18nKey="a.b">`, and the rows of lists: `titleKey: 'a.b'`. Of keys put
 * together at run time some text must fit, whatever comes in.
 */
const USE =
  /(?:\bt\(\s*|\btellFailure\(\w+,\s*|i18nKey=\{?|(?:[lL]abel|title|description|name|prompt|text|placeholder|hint|help|scan)Key:\s*)(['"])([\w-]+(?:\.[\w-]+)+)\1/g
const COMPOSED_USE = /\bt\(\s*`([\w-]+\.(?:[\w.-]|\$\{[^}`]*\})+)`/g
/** Any key in quotes, and what of a key is written between the parts that are put into it. */
const MENTION = /(['"`])((?:[\w-]|\$\{[^}`]*\})+(?:\.(?:[\w-]|\$\{[^}`]*\})+)+)\1/g
/** Handed over as a whole. */
const GROUPS = ['dialog.words.']

/** With any text in place of what is put in at run time. */
const toPattern = (key: string): RegExp =>
  new RegExp(`^${key.replaceAll('.', '\\.').replaceAll(/\$\{[^}]*\}/g, '.+')}$`)

const names = readProviderNames()
const faults: string[] = []
const missing: string[] = []
const unused: string[] = []

// ---- other languages ----------------------------------------------------------------------------------------------

function comparePack(file: string, english: Texts): void {
  const texts = readTexts(file)
  const expected = expectTexts(english, path.basename(file, '.json'))
  const tell = (key: string, fault: string) => faults.push(`${file}: ${key}: ${fault}`)
  for (const key of expected.keys()) if (!texts.has(key) && !names.has(key)) missing.push(`${file}: ${key}`)
  for (const [key, text] of texts) {
    if (!expected.has(key) && !names.has(key)) {
      tell(key, 'not in the English pack')
      continue
    }
    // The singular of some languages stands for 21 and 31, too, and so has the number where the English has none.
    const isCounted = key !== withoutPlural(key)
    const original = (expected.get(`${withoutPlural(key)}_other`) ?? expected.get(key) ?? names.get(key))!
    if (!text.trim() && original.trim()) tell(key, 'empty')
    const marks = marksOf(text)
    const isSame = marks.join(' ') === marksOf(original).join(' ')
    // "One file" needs no number.
    const isSingular = isCounted && marks.every((mark) => marksOf(original).includes(mark))
    if (!isSame && !isSingular) tell(key, `needs ${marksOf(original).join(' ') || 'no variables'}: "${text}"`)
    if (text === original && isSentence(text)) tell(key, `still English: "${text}"`)
  }
}

/** `{{name}}`, `$t(key)` and tags such as `<1>`, in any order. */
const marksOf = (text: string): string[] =>
  [...new Set(text.match(/\{\{[^}]+\}\}|\$t\([^)]+\)|<\/?\w+\/?>/g))]
    .map((mark) => mark.replaceAll(/\s/g, ''))
    .toSorted((a, b) => a.localeCompare(b))

/** Names, addresses and examples may stay as they are; three plain words in a row are a text. */
const isSentence = (text: string): boolean =>
  /(?:^|\s)[A-Za-z']+ [a-z']+ [a-z']+/.test(text.replaceAll(/\{\{[^}]+\}\}|https?:\S+|`[^`]*`/g, '#'))

// ---- texts without a use ------------------------------------------------------------------------------------------------

function findUnused(english: Texts, files: readonly string[]): string[] {
  const sources = [...files, ...find('shared/**/*.ts')].map((file) => readFileSync(file, 'utf8'))
  const mentions = sources.flatMap((source) => [...source.matchAll(MENTION)].map(([, , key]) => key!))
  const nested = [...english.values()].flatMap((text) =>
    [...text.matchAll(/\$t\(([^,)]+)/g)].map(([, key]) => key!),
  )
  const plain = new Set([...mentions, ...nested])
  const composed = [...plain].filter((key) => key.includes('${'))
  const isFurther = (key: string) => key.startsWith('${')
  const whole = composed.filter((key) => !isFurther(key)).map(toPattern)
  /** `${texts}.title`, where `texts` is written elsewhere. */
  const further = composed.filter(isFurther).map(toPattern)
  const isMentioned = (key: string) => plain.has(key) || whole.some((pattern) => pattern.test(key))
  const isPut = (start: string, rest: string) =>
    composed.some((key) => key.endsWith(`}${rest}`) && rest.split('.').length > 2) ||
    (isMentioned(start) && further.some((pattern) => pattern.test(`_${rest}`)))
  const isUsed = (key: string) => {
    const ends = [...key.matchAll(/\./g)].map(({ index }) => index)
    return isMentioned(key) || ends.some((end) => isPut(key.slice(0, end), key.slice(end)))
  }
  return [...english.keys()].filter(
    (key) => !isUsed(key) && !isUsed(withoutPlural(key)) && !GROUPS.some((group) => key.startsWith(group)),
  )
}

// ---- all packs --------------------------------------------------------------------------------------------------------

for (const { files, packs } of rooms) {
  const english = readTexts(`${packs}/en-US.json`)
  const known = new Set([...english.keys(), ...names.keys()].flatMap((key) => [key, withoutPlural(key)]))
  for (const file of files.filter((name) => !/\.test\.tsx?$/.test(name))) {
    for (const [, , key] of readFileSync(file, 'utf8').matchAll(USE)) {
      if (!known.has(key!)) faults.push(`${file}: no English text for ${key}`)
    }
    for (const [, key] of readFileSync(file, 'utf8').matchAll(COMPOSED_USE)) {
      const fitting = toPattern(key!)
      if (![...known].some((name) => fitting.test(name))) faults.push(`${file}: no English text for ${key}`)
    }
  }
  unused.push(...findUnused(english, files).map((key) => `${packs}: ${key}`))
  for (const file of find(`${packs}/*.json`)) if (!file.endsWith('/en-US.json')) comparePack(file, english)
}

for (const { packs } of rooms) {
  for (const { value: language } of appLanguageOptions)
    if (!existsSync(`${packs}/${language}.json`)) faults.push(`${packs}/${language}.json: missing`)
}

if (unused.length > 0) console.log(`Texts that nothing seems to use:\n  ${unused.join('\n  ')}`)
if (missing.length > 0) console.log(`Not yet translated:\n  ${missing.join('\n  ')}`)
if (process.argv.includes('--complete')) faults.push(...missing)
if (faults.length > 0) {
  console.error(`Texts:\n  ${faults.join('\n  ')}`)
  process.exitCode = 1 // A pipe takes the end of a long list only then.
}
