import { formulaRanges } from './dollars.ts'
import { blankOut, codeRanges, replaceRanges } from './ranges.ts'

/**
 * A percent sign that is not escaped. It would begin a TeX comment, which models hardly write: in "100% = 20%" it
 * belongs to its number.
 */
const PERCENT = /(?<=\d\s)%(?!\s*\p{L}{2})|(?<=\d)%|(?<=[^\s\\])%(?!\s*\n)/gu
/** `\text` with superscripts or subscripts, which it can't contain: "\text{m^2}". */
const TEXT = /\\text\{([^{}$]*(?<!\\)[\^_][^{}$]*)\}/g

/** Corrects LaTeX as models write it: otherwise a formula would end at "100%", and "\text{m^2}" would be invalid. */
export const mendTex = (tex: string): string =>
  tex
    .replace(PERCENT, '\\%')
    .replace(
      TEXT,
      (_, words: string) =>
        `\\mathrm{${words.replaceAll(' ', '~').replaceAll(/(?<!\\)_(?=[a-z]{2})/gi, '\\_')}}`,
    )

/** Corrects all formulas in a text, for programs that read LaTeX strictly. */
export const mendFormulas = (text: string): string =>
  replaceRanges(text, formulaRanges(blankOut(text, codeRanges(text))), (formula) => {
    const [mark] = /^\$+/.exec(formula)!
    return mark + mendTex(formula.slice(mark.length, -mark.length)) + mark
  })
