import type { List, Nodes, PhrasingContent, Root } from 'mdast'
import { setextUnderline } from 'micromark-core-commonmark'
import type { Processor } from 'unified'
import type { VFile } from 'vfile'

import { addSyntax } from './addSyntax.ts'
import { forEachNode } from './forEachNode.ts'
import { isDisplayed } from './formulas.ts'

const EQUALS = 61

/**
 * Parses Markdown as models mean it, where the standard reads something else: they begin a new line where they want
 * one, number each step themselves, and put a horizontal rule directly below a text, which would become a heading. Not
 * for files, whose lines an editor may have wrapped. Belongs after `remarkFormulas`, and before `remarkCjk`, which
 * removes line ends. A text may be processed several times.
 */
export function remarkAnswer(this: Processor) {
  addSyntax(this, {
    flow: { [EQUALS]: { ...setextUnderline, name: 'titleUnderline' } },
    disable: { null: ['setextUnderline'] },
  })
  return (tree: Root, file: VFile) => {
    const source = String(file)
    forEachNode(tree, (node) => {
      if (node.type === 'list' && node.ordered)
        for (const [index, value] of findOwnNumbers(node, source).entries())
          if (value !== undefined) node.children[index]!.data = { hProperties: { value: `${value}` } }
      if ('children' in node && node.children.some(hasLineEnd))
        node.children = (node.children as PhrasingContent[]).flatMap(breakLines)
    })
  }
}

const hasLineEnd = (node: Nodes): boolean => node.type === 'text' && node.value.includes('\n')

function breakLines(node: PhrasingContent, index: number, siblings: PhrasingContent[]): PhrasingContent[] {
  if (node.type !== 'text') return [node]
  const lines = node.value.split(/\r?\n/)
  // Next to something with a line of its own, no break is needed.
  if (lines.length > 1 && !lines.at(-1) && endsLine(siblings[index + 1]))
    lines.splice(-2, 2, `${lines.at(-2)}\n`)
  if (lines.length > 1 && !lines[0] && endsLine(siblings[index - 1])) lines.splice(0, 2, `\n${lines[1]}`)
  return lines.flatMap((value, at) => [
    ...(at > 0 ? [{ type: 'break' as const }] : []),
    ...(value ? [{ ...node, value }] : []),
  ])
}

const endsLine = (node?: PhrasingContent): boolean =>
  (node?.type === 'html' && /^<br\b/i.test(node.value)) || (node?.type === 'inlineMath' && isDisplayed(node))

/**
 * Numbers of the list items that don't follow the previous one, undefined for the others. The standard counts on from
 * the first number and ignores the rest.
 */
export function findOwnNumbers({ children }: List, source: string): (number | undefined)[] {
  const numbers = children.map(({ position }) => Number.parseInt(source.slice(position?.start.offset), 10))
  // Some texts number all steps 1, and leave the counting to the renderer.
  const isCounted = numbers[0] === numbers[1]
  return numbers.map((number, index) =>
    isCounted || index === 0 || number === numbers[index - 1]! + 1 ? undefined : number,
  )
}

/** Numbers that are shown before the items of a list. */
export function numbersOf({ start, children }: List): number[] {
  let number = (start ?? 1) - 1
  return children.map(({ data }) => {
    const own = data && 'hProperties' in data ? data.hProperties?.['value'] : undefined
    return (number = own === undefined ? number + 1 : Number(own))
  })
}
