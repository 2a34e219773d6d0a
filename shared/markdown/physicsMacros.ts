import { type Reader, readTexts } from './unitMacros.ts'

const isGroupNext = (reader: Reader): boolean => reader.future().text === '{'

/** The texts in braces that follow each other, at most so many. */
const readGroups = (reader: Reader, most: number): string[] => {
  const groups = readTexts(reader, 1)
  while (groups.length < most && isGroupNext(reader)) groups.push(...readTexts(reader, 1))
  return groups
}

/** "\dv{f}{t}", "\dv[2]{f}{t}", "\pdv{f}{x}{y}", and "\dv{t}" of what stands behind it. */
const writeDerivative =
  (sign: string, most: number) =>
  (reader: Reader): string => {
    const [order] = reader.future().text === '[' ? readTexts(reader, 1, [['['], [']']]) : []
    const groups = readGroups(reader, most)
    const variables = groups.length > 1 ? groups.slice(1) : groups
    const power = (exponent: string | undefined) => (exponent ? `^{${exponent}}` : '')
    const above = power(order ?? (variables.length > 1 ? String(variables.length) : ''))
    const below = variables.map((variable) => `${sign} ${variable}${power(order)}`).join('\\,')
    return `\\frac{${sign}${above} ${groups.length > 1 ? groups[0] : ''}}{${below}}`
  }

/** Between angle brackets, with a line between what stands in braces of its own. */
const writeProduct =
  (most: number) =>
  (reader: Reader): string =>
    `\\left\\langle ${readGroups(reader, most).join('\\middle|')}\\right\\rangle `

const OUTER_PRODUCT = String.raw`\left|#1\right\rangle\!\left\langle #2\right|`

/** What quantum mechanics is written with in LaTeX, and KaTeX doesn't know, or knows in one of its forms alone. */
export const PHYSICS_MACROS: Readonly<Record<string, string | ((reader: Reader) => string)>> = {
  '\\dv': writeDerivative('\\mathrm{d}', 2),
  '\\pdv': writeDerivative('\\partial', 3),
  '\\fdv': writeDerivative('\\delta', 2),
  '\\comm': String.raw`\left[#1,#2\right]`,
  '\\acomm': String.raw`\left\{#1,#2\right\}`,
  '\\braket': writeProduct(2),
  '\\ketbra': OUTER_PRODUCT,
  '\\dyad': OUTER_PRODUCT,
  '\\mel': writeProduct(3),
  '\\expval': String.raw`\left\langle #1\right\rangle`,
  '\\ev': String.raw`\left\langle #1\right\rangle`,
  '\\vb': String.raw`\@ifstar\boldsymbol\mathbf`,
  '\\vu': String.raw`\hat{\mathbf{#1}}`,
  '\\va': String.raw`\vec{\mathbf{#1}}`,
  '\\slashed': String.raw`\not{#1}`,
  '\\order': String.raw`\mathcal{O}\left(#1\right)`,
  '\\eval': String.raw`\left.#1\right|`,
  '\\mqty': (reader) =>
    reader.future().text === '('
      ? String.raw`\begin{pmatrix}${readTexts(reader, 1, [['('], [')']]).join('')}\end{pmatrix}`
      : String.raw`\begin{matrix}#1\end{matrix}`,
  '\\pmqty': String.raw`\begin{pmatrix}#1\end{pmatrix}`,
  '\\qq': String.raw`\quad\text{#1}\quad`,
  '\\laplacian': String.raw`\nabla^2`,
}
