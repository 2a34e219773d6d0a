import type { Nodes, Root } from 'mdast'
import type { VFile } from 'vfile'

import { forEachNode } from './forEachNode.ts'

export type Formula = Extract<Nodes, { type: 'math' | 'inlineMath' }>

const DISPLAYED = 'math-display'

/** Displays formulas between two dollars centred in a line of their own, even within a text. */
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

/**
 * Restores bars in the formulas of a table, where they must be escaped because a bar is a cell border. A text may be
 * processed several times.
 */
function readBars(formula: Nodes): void {
  if (formula.type !== 'inlineMath' || !/\\(?:\||vert\{)/.test(formula.value)) return
  formula.value = formula.value.replaceAll('\\|', '|').replaceAll('\\vert{}', '|')
  formula.data = { ...formula.data, hChildren: [{ type: 'text', value: formula.value }] }
}

/**
 * Adds the text after the opening dollars to the formula; the parser takes it for an info string, as after a code
 * fence.
 */
function takeFirstLine(formula: Extract<Formula, { type: 'math' }>): void {
  const { meta, value, data } = formula
  if (!meta) return
  formula.value = value ? `${meta}\n${value}` : meta
  formula.meta = null
  const [code] = data?.hChildren ?? []
  if (code?.type === 'element') code.children = [{ type: 'text', value: formula.value }]
}

/** Whether the formula is displayed centred in a line of its own. */
export function isDisplayed({ type, data }: Formula): boolean {
  const classes = data && 'hProperties' in data ? String(data.hProperties?.['className']) : ''
  return type === 'math' || classes.includes(DISPLAYED)
}

/** Source of a formula, for outputs that can't draw it. Plain letters and digits need no dollars. */
export function sourceOfFormula(formula: Formula): string {
  const { value } = formula
  if (isDisplayed(formula)) return value.includes('\n') ? `$$\n${value}\n$$` : `$$${value}$$`
  return /[\\^_{}|]/.test(value) ? `$${value}$` : value
}
