import 'katex/contrib/mhchem'

import katex from 'katex'

import { escapeMarkup } from '../utils/escapeMarkup.ts'
import { mendTex } from './mendTex.ts'
import { CJK_LETTER } from './remarkCjk.ts'

/** LaTeX leaves a gap in "1,000", as in a list. */
const THOUSANDS = /(?<![\d,.])[1-9]\d{0,2}(?:,\d{3})+(?![\d,])/g
const ANNOTATION = /(?<=<annotation encoding="application\/x-tex">)[^<]*/

/** What a formula says can neither link nor load. */
const OPTIONS = {
  strict: 'ignore',
  trust: false,
  // Without limits a formula could cover the window or never end.
  maxSize: 50,
  maxExpand: 1000,
} as const

export interface Typesetting {
  displayMode?: boolean
  /** "html" needs the styles of the pages, "mathml" nothing but a browser. */
  output?: 'html' | 'mathml' | 'htmlAndMathml'
}

/** The markup of a formula, wherever it is shown; undefined for what is none. */
export function typeset(tex: string, typesetting: Typesetting): string | undefined {
  try {
    // A new one, since a formula may define more for those after it.
    const macros: Record<string, string> = needsRoom(tex, typesetting) ? { '\\frac': '\\dfrac' } : {}
    const source = mendTex(tex)
    const drawn = /\\(?:ce|pu)\b/.test(source)
      ? source
      : source.replaceAll(THOUSANDS, (number) => number.replaceAll(',', '{,}'))
    const markup = katex.renderToString(drawn, { ...OPTIONS, macros, ...typesetting })
    // Who copies a formula gets it as it was written.
    return markup.replace(ANNOTATION, () => escapeMarkup(source))
  } catch (error) {
    // Not a formula, one that is not known, or one with more brackets in each other than can be read.
    if (error instanceof katex.ParseError || error instanceof RangeError) return undefined
    throw error
  }
}

/** Chinese, Japanese and Korean words can't be read in the small letters of a fraction within a line. */
const needsRoom = (tex: string, { displayMode, output }: Typesetting): boolean =>
  !displayMode && output !== 'mathml' && CJK_LETTER.test(tex)
