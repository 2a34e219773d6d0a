import { blankOut, codeRanges, findRanges, replaceRanges } from './ranges.ts'
import { CJK, LABEL_END } from './remarkCjk.ts'

const BOLD = /(?<![*\\])\*\*(?![*\s])(?:[^*\n]|(?<!\*)\*(?!\*))+(?<![\s*\\])\*\*(?!\*)/g
const PAIRS = ['“”', '‘’', '（）', '()', '「」', '『』', '《》', '【】']
/** Characters of links, code and formulas, whose punctuation does not belong to the sentence. */
const HAS_MARKS = /[`[\]<>$\\]/
const isWord = (letter = '') => /[\p{L}\p{N}]/u.test(letter)
const isSign = (letter = '') => /[\p{P}\p{S}]/u.test(letter)

/**
 * Moves punctuation at the edge of bold text out of it, which looks the same. Programs that follow the Markdown
 * standard strictly would show the asterisks of "**注意：**请先备份".
 */
export function toStandardBold(text: string): string {
  const searched = blankOut(text, codeRanges(text))
  const found = findRanges(searched, BOLD)
  return replaceRanges(text, found, (bold, index) => {
    const [start, end] = found[index]!
    const [before, after] = [text[start - 1], text[end]]
    let words = bold.slice(2, -2)
    const isStandard =
      !CJK.test(`${before}${words[0]}${words.at(-1)}${after}`) && !LABEL_END.test(`${words.at(-1)}${after}`)
    if (HAS_MARKS.test(words) || isStandard) return bold
    let [opening, closing] = ['', '']
    while (words.length > 1) {
      const isOpenUnread = isSign(words[0]) && isWord(opening.at(-1) ?? before)
      const isCloseUnread = isSign(words.at(-1)) && isWord(closing[0] ?? after)
      if (!isOpenUnread && !isCloseUnread) break
      const isPair = PAIRS.includes(`${words[0]}${words.at(-1)}`)
      if (isOpenUnread || isPair) [opening, words] = [opening + words[0], words.slice(1)]
      if (isCloseUnread || isPair) [closing, words] = [words.at(-1) + closing, words.slice(0, -1)]
    }
    return `${opening}**${words}**${closing}`
  })
}
