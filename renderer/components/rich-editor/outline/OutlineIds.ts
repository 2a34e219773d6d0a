import { Extension } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { Plugin, PluginKey } from '@tiptap/pm/state'
import { Decoration, DecorationSet } from '@tiptap/pm/view'

import type { OutlineHeading } from './types'

const key = new PluginKey<DecorationSet>('outlineIds')

const known = new WeakMap<Node, readonly OutlineHeading[]>()

/** Headings of the text itself, and of quotes and lists; those without a text have no place in the outline. */
export function findHeadings(doc: Node): readonly OutlineHeading[] {
  const headings = known.get(doc) ?? collectHeadings(doc)
  known.set(doc, headings)
  return headings
}

function collectHeadings(doc: Node): OutlineHeading[] {
  const headings: OutlineHeading[] = []
  const counts: number[] = []
  doc.descendants((node, pos) => {
    if (node.type.name !== 'heading') return !node.isTextblock
    const level = Number(node.attrs.level)
    counts.length = level
    counts[level - 1] = (counts[level - 1] ?? 0) + 1
    const textContent = node.textContent
    const id = `heading-${headings.length + 1}`
    if (textContent.trim())
      headings.push({ id, level, itemIndex: counts[level - 1]!, textContent, pos, node })
    return false
  })
  return headings
}

const mark = (doc: Node): DecorationSet =>
  DecorationSet.create(
    doc,
    findHeadings(doc).map(({ id, pos, node }) =>
      Decoration.node(pos, pos + node.nodeSize, { 'data-toc-id': id }),
    ),
  )

/** Marks the elements of headings, for the outline to find them. */
export const OutlineIds = Extension.create({
  name: 'outlineIds',
  addProseMirrorPlugins: () => [
    new Plugin<DecorationSet>({
      key,
      state: {
        init: (_, { doc }) => mark(doc),
        apply: (tr, set, before, { doc }) => {
          if (!tr.docChanged) return set
          // Most letters change no heading.
          const isSame = findHeadings(before.doc).length === findHeadings(doc).length
          return isSame ? set.map(tr.mapping, doc) : mark(doc)
        },
      },
      props: { decorations: (state) => key.getState(state) },
    }),
  ],
})
