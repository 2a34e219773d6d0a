/** Spelling dictionaries that browsers offer. */
export const DICTIONARIES: readonly string[] = (
  'af bg ca cs cy da de el en-AU en-CA en-GB en-US es et fa fo fr he hi hr hu hy id it ko lt lv nb nl pl pt-BR ' +
  'pt-PT ro ru sh sk sl sq sr sv ta tg tr uk vi'
).split(' ')

/** The dictionary for a system's locale; most English-speaking countries write British English. */
export function findDictionary(systemLocale: string): string | undefined {
  const [language = '', region] = systemLocale.split(/[-_]/)
  const usual: Record<string, string> = { en: region ? 'en-GB' : 'en-US', no: 'nb', pt: 'pt-PT' }
  const wanted = [`${language}-${region}`, usual[language] ?? language]
  return wanted.find((code) => DICTIONARIES.includes(code))
}
