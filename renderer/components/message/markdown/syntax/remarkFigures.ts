import { forEachNode } from '@shared/markdown/forEachNode'
import type { Root } from 'mdast'

/** Between groups of digits, and before what is counted. */
const GAP = /(?<=\d) (?=\d{3}(?!\d)|\p{Sc}|%)/gu

/** "1 450 000,00 ₽" is one number, and no line ends within it. */
export function remarkFigures() {
  return (tree: Root) =>
    forEachNode(tree, (node) => {
      if (node.type === 'text') node.value = node.value.replace(GAP, '\u00A0')
    })
}

/** For whoever takes the text: with blanks that can be searched for and typed. */
export const withPlainBlanks = (text: string): string => text.replaceAll(/(?<=\d)\u00A0/g, ' ')
