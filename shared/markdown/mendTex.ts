import { formulaRanges } from './dollars.ts'
import { blankOut, codeRanges, replaceRanges } from './ranges.ts'

/** As in the source of a page. */
const ENTITIES = { lt: '<', gt: '>', amp: '&' }
const ENTITY = /&(lt|gt|amp);/g
/** A percent sign begins a remark, which models hardly write: in "100% = 20%" it belongs to its number. */
const PERCENT = /(?<=\d\s)%(?!\s*\p{L}{2})|(?<=\d)%|(?<=[^\s\\])%(?!\s*\n)/gu
/** Its words may hold formulas between dollars. */
const TEXT = /\\(text(?:bf|it|rm|sf|tt)?|mbox)\{((?:[^{}]|\{[^{}]*\})*)\}/g
const UPRIGHT = /\\mathrm\{[^{}]*\}/g

/** Some environments look like others that are known here. */
const ENVIRONMENTS: Readonly<Record<string, string>> = {
  eqnarray: 'align*',
  flalign: 'align*',
  multline: 'gather*',
  tabular: 'array',
}
const ENVIRONMENT = /\\(begin|end)\{(eqnarray|flalign|multline|tabular)\*?\}/g
const ROWS = /\\begin\{eqnarray\*?\}[^]{0,5000}?\\end\{eqnarray/g

/** LaTeX as models mean it. By the letter a formula would end at "100%", and "\text{m^2}" be none. */
export const mendTex = (tex: string): string =>
  !/[%_^#&$]|\\begin/.test(tex)
    ? tex
    : tex
        .replace(ENTITY, (_, name: keyof typeof ENTITIES) => ENTITIES[name])
        .replace(PERCENT, '\\%')
        .replace(TEXT, (_, name: string, words: string, at: number, whole: string) =>
          mendWords(words, name, whole.slice(Math.max(0, at - 2), at)),
        )
        .replace(UPRIGHT, (words) => words.replaceAll(/(?<=\p{L}{2})_(?=\p{L}{2})/gu, '\\_'))
        .replace(ROWS, (rows) => rows.replaceAll(/&([^&\\]*|\\[a-z]+\s*)&/gi, '&$1'))
        .replace(ENVIRONMENT, (_, edge: string, name: string) => `\\${edge}{${ENVIRONMENTS[name]}}`)

function mendWords(words: string, name: string, before: string): string {
  const mended = words.split(/(\$[^$]+\$)/).map((part, index) => (index % 2 ? part : mendSigns(part, name)))
  const text = `\\${name}{${mended.join('')}}`
  if (!/\}[_^]/.test(text)) return text
  const pieces = text.replaceAll(`\\${name}{}`, '')
  // What stands beside a letter has to be one piece.
  return /[_^]\s*$/.test(before) ? `{${pieces}}` : pieces
}

const mendSigns = (words: string, name: string): string =>
  words
    .replaceAll(/(?<!\\)[#&$]/g, '\\$&')
    // Small letters stand between two texts.
    .replaceAll(/(?<!\\)(?:\^|_(?=[{\d+-]))(?:\{[^{}]*\}|[+-]?\d+|\\circ|.)/g, (small) => {
      const [place, ...rest] = small
      const content = rest.join('')
      const isOne = rest.length === 1 || /^[{\\]/.test(content)
      return `}${place}${isOne ? content : `{${content}}`}\\${name}{`
    })
    .replaceAll(/(?<![\\}])_/g, '\\_')

/** All formulas of a text, for programs that read them by the letter. */
export const mendFormulas = (text: string): string =>
  replaceRanges(text, formulaRanges(blankOut(text, codeRanges(text))), (formula) => {
    const [mark] = /^\$+/.exec(formula)!
    return mark + mendTex(formula.slice(mark.length, -mark.length)) + mark
  })
