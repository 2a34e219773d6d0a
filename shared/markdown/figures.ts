import type { Nodes } from 'mdast'

import { forEachNode } from './forEachNode.ts'

/** Between groups of digits, before what is counted, and within phone numbers. */
const GAP = /(?<=\d) (?=\d{3}(?!\d)|\p{Sc}|%)|(?<=\+\d[\d ]{0,20}) (?=\d)/gu
/** Within "« Garonne »", as the French write it; the Germans write »Garonne«. Before "?" and its like they have one, too. */
const SIGN_GAP = /(?<=(?<![\p{L}\p{N}.,:;!?…])«) | (?=»(?![\p{L}\p{N}])|[?!;:]+(?![\p{L}\p{N}=]))/gu

/**
 * "1 450 000,00 ₽" is one number: wherever a text is laid out, no line ends within it, and Arabic doesn't turn its groups
 * round. Nor does a line end between a sign and what it belongs to.
 */
export function joinFigures<Tree extends Nodes>(tree: Tree): Tree {
  forEachNode(tree, (node) => {
    if (node.type === 'text') node.value = node.value.replace(GAP, '\u00A0').replace(SIGN_GAP, '\u00A0')
  })
  return tree
}
