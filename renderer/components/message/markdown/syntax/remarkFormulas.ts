import { forEachNode } from '@shared/markdown/forEachNode'
import type { Root } from 'mdast'
import type { VFile } from 'vfile'

/** A formula between two dollars stands in the middle of a line of its own, also when the text goes on around it. */
export function remarkFormulas() {
  return (tree: Root, file: VFile) =>
    forEachNode(tree, (formula) => {
      if (formula.type !== 'inlineMath') return
      const start = formula.position?.start.offset ?? 0
      if (!/^\$\$(?!\$)/.test(String(file).slice(start, start + 3))) return
      formula.data = { ...formula.data, hProperties: { className: ['language-math', 'math-display'] } }
    })
}
