import JSZip from 'jszip'
import { DOMParser } from 'linkedom'

import { takeInMargins } from './wordMargins.ts'
import { countNumbers } from './wordNumbers.ts'

/**
 * The reader of Word files leaves out formulas, words with reading aids above them, and the margins of pages. So all are put in as
 * plain text before it looks: of such a word what stands below, of a formula a mark that `fillIn` exchanges for LaTeX.
 */
export async function mendWord(bytes: Uint8Array): Promise<MendedWord> {
  const formulas: string[] = []
  const archive = await JSZip.loadAsync(bytes)
  let isChanged = false
  for (const part of archive.file(/^word\/(?:document|footnotes|endnotes)\d*\.xml$/)) {
    const xml = await part.async('string')
    const whole =
      part.name === 'word/document.xml' ? await takeInMargins(await countNumbers(xml, archive), archive) : xml
    const mended = whole.replace(AIDED_WORD, '$1').replace(FORMULA, (formula) => {
      const { firstElementChild: root } = new DOMParser().parseFromString(formula, 'text/xml')
      const latex = toLatex(root as unknown as Element).trim()
      if (!latex) return ''
      const sign = formula.startsWith('<m:oMathPara') ? '$$' : '$'
      formulas.push(`${sign}${latex}${sign}`)
      return `<w:r><w:t>${BEGIN}${formulas.length - 1}${END}</w:t></w:r>`
    })
    if (mended === xml) continue
    archive.file(part.name, mended)
    isChanged = true
  }
  return {
    bytes: isChanged ? await archive.generateAsync({ type: 'uint8array' }) : bytes,
    fillIn: (text) => text.replace(MARK, (mark, index) => formulas[Number(index)] ?? mark),
  }
}

interface MendedWord {
  bytes: Uint8Array
  /** Last of all, since Markdown escapes what LaTeX is made of. */
  fillIn: (text: string) => string
}

/** Signs that no font has. */
const [BEGIN, END] = ['\uF8F0', '\uF8F1']
const MARK = new RegExp(`${BEGIN}(\\d+)${END}`, 'g')

const AIDED_WORD = /<w:ruby>[^]*?<w:rubyBase>([^]*?)<\/w:rubyBase>\s*<\/w:ruby>/g
/** One on a line of its own has another one in it. */
const FORMULA = /<m:(oMathPara|oMath)(?:\s[^>]*)?>[^]*?<\/m:\1>/g

/** A mean isn't the value, nor a speed the way. */
const ACCENTS: Record<string, string> = {
  '\u0302': 'hat',
  '\u0303': 'tilde',
  '\u0304': 'bar',
  '\u0305': 'bar',
  '\u0307': 'dot',
  '\u0308': 'ddot',
  '\u20D7': 'vec',
}

/** Vectors are told from numbers by it. */
const BOLD: Record<string, string> = { b: 'mathbf', bi: 'boldsymbol' }

/** What a formula would say something else without; of anything else its text is enough. */
const LATEX: Record<string, (part: Element) => string> = {
  'm:f': (part) => String.raw`\frac{${childOf(part, 'num')}}{${childOf(part, 'den')}}`,
  'm:rad': (part) => {
    const degree = childOf(part, 'deg')
    return String.raw`\sqrt${degree && `[${degree}]`}{${childOf(part, 'e')}}`
  },
  'm:sSup': (part) => `${baseOf(part)}^{${childOf(part, 'sup')}}`,
  'm:sSub': (part) => `${baseOf(part)}_{${childOf(part, 'sub')}}`,
  'm:sSubSup': (part) => `${baseOf(part)}_{${childOf(part, 'sub')}}^{${childOf(part, 'sup')}}`,
  'm:nary': (part) => {
    const [from, to] = [childOf(part, 'sub'), childOf(part, 'sup')]
    const range = `${from && `_{${from}}`}${to && `^{${to}}`}`
    return `${signOf(part, 'chr', '∫')}${range} ${childOf(part, 'e')}`
  },
  'm:sPre': (part) => {
    const [below, above] = [childOf(part, 'sub'), childOf(part, 'sup')]
    return `{}${below && `_{${below}}`}${above && `^{${above}}`}${childOf(part, 'e')}`
  },
  'm:acc': (part) => {
    const name = ACCENTS[signOf(part, 'chr', '\u0302')]
    return name ? `\\${name}{${childOf(part, 'e')}}` : childOf(part, 'e')
  },
  'm:bar': (part) => {
    const text = childrenOf(part, 'e').join('')
    // A line to write on.
    if (!text.trim()) return text
    return `\\${signOf(part, 'pos', 'bot') === 'top' ? 'over' : 'under'}line{${text.trim()}}`
  },
  'm:limLow': (part) => `${baseOf(part)}_{${childOf(part, 'lim')}}`,
  'm:func': (part) => `${childOf(part, 'fName')} ${childOf(part, 'e')}`,
  'm:d': (part) => {
    const inner = childrenOf(part, 'e').join(textOf(signOf(part, 'sepChr', '|')))
    return `${textOf(signOf(part, 'begChr', '('))}${inner}${textOf(signOf(part, 'endChr', ')'))}`
  },
  'm:m': (part) => String.raw`\begin{matrix}${childrenOf(part, 'mr').join(String.raw` \\ `)}\end{matrix}`,
  'm:mr': (part) => childrenOf(part, 'e').join(' & '),
  // Word marks where the lines stand below each other: "x&=2".
  'm:eqArr': (part) =>
    childrenOf(part, 'e')
      .join(String.raw` \\ `)
      .replaceAll(String.raw`\&`, ''),
  'm:r': (part) => {
    const text = childrenOf(part, 't').join('')
    const command = BOLD[signOf(part, 'sty', '')]
    return command && text.trim() ? `\\${command}{${text}}` : text
  },
  'm:t': (part) => textOf(part.textContent ?? ''),
}

function toLatex(part: Element): string {
  const own = LATEX[part.nodeName]
  return own ? own(part) : Array.from(part.children, toLatex).join('')
}

/** In a table a bar would end the cell, and a brace alone is no formula. What has no width only fills a place in Word. */
const textOf = (text: string) =>
  text
    .replaceAll('\u200B', '')
    .replaceAll(/[{}%&#$]/g, String.raw`\$&`)
    .replaceAll('|', String.raw`\vert `)

const childrenOf = (part: Element, name: string): string[] =>
  Array.from(part.children)
    .filter(({ nodeName }) => nodeName === `m:${name}`)
    .map(toLatex)

const childOf = (part: Element, name: string): string => childrenOf(part, name).join('').trim()

/** A single letter stands for itself. */
function baseOf(part: Element): string {
  const base = childOf(part, 'e')
  return Array.from(base).length > 1 ? `{${base}}` : base
}

/** Word writes down only the signs that aren't the usual ones; an empty one is none. */
const signOf = (part: Element, name: string, usual: string): string =>
  part.querySelector(`:scope > * > m\\:${name}`)?.getAttribute('m:val') ?? usual
