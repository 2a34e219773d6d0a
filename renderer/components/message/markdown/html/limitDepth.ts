import type { Element, Root } from 'hast'

import { textOf } from '../tree/walk'

/** Nobody writes a tenth of it. The browser breaks down when it lays out elements that lie some thousand deep in each other. */
const MOST_LEVELS = 100

/** Of what lies deeper, the words stay. */
export const limitDepth = () => (html: Root) => limit(html, MOST_LEVELS)

function limit(parent: Root | Element, levels: number): void {
  for (const child of parent.children) {
    if (child.type !== 'element') continue
    if (levels > 0) limit(child, levels - 1)
    else child.children = [{ type: 'text', value: textOf(child) }]
  }
}
