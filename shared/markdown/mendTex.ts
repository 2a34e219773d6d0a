import { formulaRanges } from './dollars.ts'
import { blankOut, codeRanges, replaceRanges } from './ranges.ts'

/** A percent sign begins a remark, which models hardly write: in "100% = 20%" it belongs to its number. */
const PERCENT = /(?<=\d\s)%(?!\s*\p{L}{2})|(?<=\d)%|(?<=[^\s\\])%(?!\s*\n)/gu
/** Text can't have small letters above and below it: "\text{m^2}". */
const TEXT = /\\text\{([^{}$]*(?<!\\)[\^_][^{}$]*)\}/g

/** LaTeX as models mean it. By the letter a formula would end at "100%", and "\text{m^2}" be none. */
export const mendTex = (tex: string): string =>
  tex
    .replace(PERCENT, '\\%')
    .replace(
      TEXT,
      (_, words: string) =>
        `\\mathrm{${words.replaceAll(' ', '~').replaceAll(/(?<!\\)_(?=[a-z]{2})/gi, '\\_')}}`,
    )

/** All formulas of a text, for programs that read them by the letter. */
export const mendFormulas = (text: string): string =>
  replaceRanges(text, formulaRanges(blankOut(text, codeRanges(text))), (formula) => {
    const [mark] = /^\$+/.exec(formula)!
    return mark + mendTex(formula.slice(mark.length, -mark.length)) + mark
  })
