import type { Nodes } from 'mdast'

import { forEachNode } from './forEachNode.ts'

/** Spaces between groups of digits, before a currency or percent sign, and within phone numbers. */
const GAP = /(?<=\d) (?=\d{3}(?!\d)|\p{Sc}|%)|(?<=\+\d[\d ]{0,20}) (?=\d)/gu
/**
 * Spaces within French quotation marks, "« Garonne »", and before "?" and the like. German quotation marks, »Garonne«,
 * have none.
 */
const SIGN_GAP = /(?<=(?<![\p{L}\p{N}.,:;!?…])«) | (?=»(?![\p{L}\p{N}])|[?!;:]+(?![\p{L}\p{N}=]))/gu

/**
 * Makes spaces non-breaking, so that no line ends within "1 450 000,00 ₽" or between punctuation and its word, and
 * right-to-left text does not reorder groups of digits.
 */
export function joinFigures<Tree extends Nodes>(tree: Tree): Tree {
  forEachNode(tree, (node) => {
    if (node.type === 'text') node.value = node.value.replace(GAP, '\u00A0').replace(SIGN_GAP, '\u00A0')
  })
  return tree
}
