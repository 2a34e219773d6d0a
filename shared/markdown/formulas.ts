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

/** As the model wrote it, for whoever can't draw formulas. Mere letters and figures need no marks. */
export function sourceOfFormula(formula: Formula): string {
  const { value } = formula
  if (isDisplayed(formula)) return value.includes('\n') ? `$$\n${value}\n$$` : `$$${value}$$`
  return /[\\^_{}|]/.test(value) ? `$${value}$` : value
}
