import { readFileSync } from 'node:fs'
import path from 'node:path'

import type { Plugin } from 'vite'

/** Texts of a language pack by their full key, such as "common.save". */
export type Texts = ReadonlyMap<string, string>

const PROVIDERS = path.resolve(import.meta.dirname, '../resources/provider-registry/providers.json')
const PLURAL = /_(?:zero|one|two|few|many|other)$/

export const withoutPlural = (key: string): string => key.replace(PLURAL, '')

export function readTexts(file: string): Texts {
  const texts = new Map<string, string>()
  const walk = (value: unknown, key: string) => {
    if (typeof value === 'string') texts.set(key, value)
    else
      for (const [name, inner] of Object.entries(value as object)) walk(inner, key ? `${key}.${name}` : name)
  }
  const content = JSON.parse(readFileSync(file, 'utf8')) as { translation?: unknown }
  walk(content.translation ?? content, '')
  return texts
}

/** Names of model services by their text key. A language pack has its own only where people use another one. */
export function readProviderNames(): Texts {
  const { providers } = JSON.parse(readFileSync(PROVIDERS, 'utf8')) as {
    providers: { id: string; name: string }[]
  }
  return new Map(providers.map(({ id, name }) => [`provider.${id}`, name]))
}

/** Every key that a pack of this language needs, in all plural forms of the language, with its English text. */
export function expectTexts(english: Texts, language: string): Texts {
  const forms = new Intl.PluralRules(language).resolvedOptions().pluralCategories
  const expected = new Map<string, string>()
  for (const [key, text] of english) {
    const name = withoutPlural(key)
    const other = english.get(`${name}_other`)
    if (name === key || other === undefined || !english.has(`${name}_one`)) expected.set(key, text)
    else for (const form of forms) expected.set(`${name}_${form}`, english.get(`${name}_${form}`) ?? other)
  }
  return expected
}

/** Vite plugin that completes language packs as they are loaded, so that a text not yet translated shows in English. */
export const completeTexts = (): Plugin => ({
  name: 'complete-texts',
  enforce: 'pre',
  load(id) {
    const [file, query] = id.split('?') as [string, string?]
    if (!/[\\/]locales[\\/][\w-]+\.json$/.test(file)) return undefined
    const english = path.join(path.dirname(file), 'en-US.json')
    this.addWatchFile(file)
    this.addWatchFile(english)
    const pack = JSON.parse(readFileSync(file, 'utf8')) as Tree
    const texts = pack.translation ?? pack
    const isOfPages = file.replaceAll('\\', '/').includes('/renderer/i18n/')
    const known = new Map([...(isOfPages ? readProviderNames() : []), ...readTexts(english)])
    for (const [key, text] of expectTexts(known, path.basename(file, '.json'))) put(texts as Tree, key, text)
    const source = JSON.stringify(pack)
    return query === 'raw' ? `export default ${JSON.stringify(source)}` : source
  },
})

interface Tree {
  [name: string]: string | Tree
}

/** Leaves a text that is there. */
function put(tree: Tree, key: string, text: string): void {
  const names = key.split('.')
  const last = names.pop()!
  for (const name of names) tree = (tree[name] ??= {}) as Tree
  tree[last] ??= text
}
