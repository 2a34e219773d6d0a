import { getAppLanguage } from '../../core/i18n'

const [FIRST, LAST] = [0x4e00, 0x9fff]
const HAN = /[\u4e00-\u9fff]/g

let known: { language: string; places: ReadonlyMap<string, string> } | undefined

/**
 * SQLite compares texts sign by sign, and its order of Chinese ones means nothing to people. Here each becomes the one at whose
 * place its language puts it: by sound in China, by strokes in Taiwan.
 */
export function orderHan(text: string): string {
  if (text.search(HAN) < 0) return text
  const language = getAppLanguage()
  if (known?.language !== language) known = { language, places: findPlaces(language) }
  const { places } = known
  return text.replaceAll(HAN, (sign) => places.get(sign)!)
}

/** Takes 30 ms, and is asked once. */
function findPlaces(language: string): Map<string, string> {
  const signs = Array.from({ length: LAST - FIRST + 1 }, (_, at) => String.fromCharCode(FIRST + at))
  // Who has another language sees Chinese names as those of China do.
  const { compare } = new Intl.Collator(/^(?:zh|ja)/.test(language) ? language : 'zh-CN')
  return new Map(signs.toSorted(compare).map((sign, place) => [sign, signs[place]!]))
}
