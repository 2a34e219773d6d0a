import type { Nodes, Root } from 'mdast'
import type { VFile } from 'vfile'

import { forEachNode } from './forEachNode.ts'

export type Formula = Extract<Nodes, { type: 'math' | 'inlineMath' }>

const DISPLAYED = 'math-display'

/** A formula between two dollars stands in the middle of a line of its own, also when the text goes on around it. */
export function remarkFormulas() {
  return (tree: Root, file: VFile) =>
    forEachNode(tree, (formula) => {
      if (formula.type === 'math') takeFirstLine(formula)
      if (formula.type === 'tableCell') forEachNode(formula, readBars)
      if (formula.type !== 'inlineMath') return
      const start = formula.position?.start.offset ?? 0
      if (!/^\$\$(?!\$)/.test(String(file).slice(start, start + 3))) return
      formula.data = { ...formula.data, hProperties: { className: ['language-math', DISPLAYED] } }
    })
}

/** In a table a bar must be written in another way, since it would be a border. A text may come here several times. */
function readBars(formula: Nodes): void {
  if (formula.type !== 'inlineMath' || !/\\(?:\||vert\{)/.test(formula.value)) return
  formula.value = formula.value.replaceAll('\\|', '|').replaceAll('\\vert{}', '|')
  formula.data = { ...formula.data, hChildren: [{ type: 'text', value: formula.value }] }
}

/** What stands behind the dollars of a formula that has no end belongs to it; for the parser it is a remark. */
function takeFirstLine(formula: Extract<Formula, { type: 'math' }>): void {
  const { meta, value, data } = formula
  if (!meta) return
  formula.value = value ? `${meta}\n${value}` : meta
  formula.meta = null
  const [code] = data?.hChildren ?? []
  if (code?.type === 'element') code.children = [{ type: 'text', value: formula.value }]
}

/** Whether it stands in the middle of a line of its own. */
export function isDisplayed({ type, data }: Formula): boolean {
  const classes = data && 'hProperties' in data ? String(data.hProperties?.['className']) : ''
  return type === 'math' || classes.includes(DISPLAYED)
}

/** What figures stand with in a sentence, and what it looks like. */
const SIGNS = new Map(
  (
    'pm± mp∓ times× div÷ cdot· approx≈ sim~ ne≠ neq≠ le≤ leq≤ ge≥ geq≥ lt< gt> checkmark✓ uparrow↑ downarrow↓ ' +
    'to→ rightarrow→ longrightarrow→ Rightarrow⇒ leftarrow← leftrightarrow↔'
  )
    .split(' ')
    .map((entry) => [entry.slice(0, -1), entry.slice(-1)]),
)
const PIECE =
  /[\s~]+|\{,\}|\\[,%]|\^(?:\\circ|\{\\circ\})(?:\s*C\b)?|\\(?:text|mathrm)\{([^{}\\$^_]*)\}|\\([a-zA-Z]+)|[\d.,%()/<>=+−-]/gy
const TIGHT = /^[±∓~+−-]$/

/**
 * Models write figures and arrows as formulas, too: "$\pm 5\%$", "$25^\circ\text{C}$", "$8{,}5$". In a message or a table of
 * somebody else they are what one reads, with which others may reckon. Undefined for formulas that need to be drawn.
 */
export function writeFigures(tex: string): string | undefined {
  let text = ''
  PIECE.lastIndex = 0
  while (PIECE.lastIndex < tex.length) {
    const [piece, words, name] = PIECE.exec(tex) ?? []
    const sign = name ? SIGNS.get(name) : piece
    if (piece === undefined || sign === undefined) return undefined
    if (words !== undefined) text += words
    else if (piece === '{,}') text += ','
    else if (piece === '\\,') text += '\u202F'
    else if (piece === '\\%') text += '%'
    else if (piece.startsWith('^')) text += piece.endsWith('C') ? '°C' : '°'
    else if (/^[\s~]/.test(piece)) text += piece.includes('~') ? ' ' : ''
    else if (TIGHT.test(sign) && /^$|[(=<>≤≥≈≠→×/] ?$/.test(text)) text += sign
    else if (name || /[<>=+−-]/.test(sign)) text += /[↑↓✓]/.test(sign) ? sign : ` ${sign} `
    else text += sign
  }
  return text.replaceAll(/ {2,}/g, ' ').trim() || undefined
}

/** As the model wrote it, for whoever can't draw formulas. Mere letters and figures need no marks. */
export function sourceOfFormula(formula: Formula): string {
  const { value } = formula
  if (isDisplayed(formula)) return value.includes('\n') ? `$$\n${value}\n$$` : `$$${value}$$`
  return /[\\^_{}|]/.test(value) ? `$${value}$` : value
}
