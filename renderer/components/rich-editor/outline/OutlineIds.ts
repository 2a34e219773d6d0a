import { Extension } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'

import type { OutlineHeading } from './types'

let count = 0

/** Names the elements of headings, each as it is drawn, for the outline to find them. */
export const OutlineIds = Extension.create({
  name: 'outlineIds',
  addGlobalAttributes: () => [
    {
      types: ['heading'],
      attributes: {
        outlineId: {
          default: null,
          parseHTML: () => null,
          renderHTML: () => ({ 'data-toc-id': `heading-${++count}` }),
        },
      },
    },
  ],
})

const sourceOfFormula = ({ attrs }: Node) => String(attrs['latex'] ?? '')

/** Headings of the text itself, and of quotes and lists; those without a text have no place in the outline. */
export function findHeadings(doc: Node): Omit<OutlineHeading, 'id'>[] {
  const headings: Omit<OutlineHeading, 'id'>[] = []
  const counts: number[] = []
  doc.descendants((node, pos) => {
    if (node.type.name !== 'heading') return !node.isTextblock
    const level = Number(node.attrs.level)
    counts.length = level
    counts[level - 1] = (counts[level - 1] ?? 0) + 1
    const textContent = node.textBetween(0, node.content.size, '', sourceOfFormula)
    if (textContent.trim()) headings.push({ level, itemIndex: counts[level - 1]!, textContent, pos, node })
    return false
  })
  return headings
}
