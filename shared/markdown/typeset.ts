import 'katex/contrib/mhchem'

import katex from 'katex'

import { escapeMarkup } from '../utils/escapeMarkup.ts'
import { mendTex } from './mendTex.ts'
import { CJK_LETTER } from './remarkCjk.ts'

/** Numbers with thousands separators: LaTeX adds a space after the comma of "1,000", as in a list. */
const THOUSANDS = /(?<![\d,.])[1-9]\d{0,2}(?:,\d{3})+(?![\d,])/g
const ANNOTATION = /(?<=<annotation encoding="application\/x-tex">)[^<]*/

/** KaTeX options. A formula must neither contain links nor load anything. */
const OPTIONS = {
  strict: 'ignore',
  trust: false,
  // Without limits a formula could cover the window or never end.
  maxSize: 50,
  maxExpand: 1000,
} as const

export interface Typesetting {
  displayMode?: boolean
  /** "html" needs the styles of the pages, "mathml" nothing but a browser. Default: both, so that it can also be read out. */
  output?: 'html' | 'mathml'
}

/** Markup of a formula, wherever it is shown; undefined for invalid TeX. */
export function typeset(tex: string, typesetting: Typesetting): string | undefined {
  try {
    // New for each formula, since one may define macros for those after it.
    const macros: Record<string, string> = needsRoom(tex, typesetting) ? { '\\frac': '\\dfrac' } : {}
    const source = mendTex(tex)
    const drawn = /\\(?:ce|pu)\b/.test(source)
      ? source
      : source.replaceAll(THOUSANDS, (number) => number.replaceAll(',', '{,}'))
    const markup = katex.renderToString(drawn, { ...OPTIONS, macros, ...typesetting })
    // Copying a formula gives its source.
    return markup.replace(ANNOTATION, () => escapeMarkup(source))
  } catch (error) {
    // Not a formula, one with unknown commands, or one that is nested too deeply.
    if (error instanceof katex.ParseError || error instanceof RangeError) return undefined
    throw error
  }
}

/**
 * Whether fractions within a line need their full size, because Chinese, Japanese and Korean words are unreadable in
 * small type.
 */
const needsRoom = (tex: string, { displayMode, output }: Typesetting): boolean =>
  !displayMode && output !== 'mathml' && CJK_LETTER.test(tex)
