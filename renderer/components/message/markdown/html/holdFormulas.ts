import type { ElementContent, Root } from 'hast'

import { forEachElement, textOf } from '../tree/walk'

/** Shorter ones fit into any column as a whole. */
const LONG = 24
/** The same object for all, by which they are known. */
const HELD = ['whitespace-nowrap']
const OPENING = /[([«„“"]+$/
const CLOSING = /^[\])»”".,;:!?…%]+/

/**
 * Keeps short formulas together with the signs at them. Browsers begin a new line between the two, and the full stop of a
 * sentence would stand there alone.
 */
export const holdFormulas = () => (html: Root) =>
  forEachElement(html, ({ children, properties }) => {
    if (properties.className === HELD) return
    for (let at = children.length - 1; at >= 0; at -= 1) {
      const formula = children[at]!
      if (!isShortFormula(formula)) continue
      const before = takeText(children[at - 1], OPENING)
      const after = takeText(children[at + 1], CLOSING)
      if (before.length + after.length === 0) continue
      children[at] = {
        type: 'element',
        tagName: 'span',
        properties: { className: HELD },
        children: [...before, formula, ...after],
      }
    }
  })

function isShortFormula(node: ElementContent): boolean {
  if (node.type !== 'element' || node.tagName !== 'code') return false
  return [node.properties.className].flat().includes('math-inline') && textOf(node).length <= LONG
}

/** Takes the signs away from the text beside a formula. */
function takeText(node: ElementContent | undefined, signs: RegExp): ElementContent[] {
  const [value] = (node?.type === 'text' && signs.exec(node.value)) || []
  if (!value || node?.type !== 'text') return []
  node.value = node.value.replace(signs, '')
  return [{ type: 'text', value }]
}
