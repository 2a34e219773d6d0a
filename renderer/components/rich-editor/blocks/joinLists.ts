import { Extension, getChangedRanges } from '@tiptap/core'
import { isHistoryTransaction } from '@tiptap/pm/history'
import type { Transaction } from '@tiptap/pm/state'

/**
 * Lists between which nothing is left are one again, as after Enter and Backspace. What stands in a numbered one behind a text
 * that was taken out of it goes on counting.
 */
export const JoinLists = Extension.create({
  name: 'joinLists',
  dispatchTransaction({ transaction, next }) {
    if (transaction.docChanged && !isHistoryTransaction(transaction)) joinLists(transaction)
    next(transaction)
  },
})

function joinLists(tr: Transaction): void {
  const { before, doc, mapping } = tr
  const back = mapping.invert()
  const lists = new Set<number>()
  for (const { newRange } of getChangedRanges(tr)) {
    const from = Math.max(0, newRange.from - 1)
    const to = Math.min(doc.content.size, newRange.to + 1)
    doc.nodesBetween(from, to, (node, at) => {
      if (node.type.name.endsWith('List') && at >= from) lists.add(at)
      return !node.isTextblock
    })
  }
  // From the last one on, as the places before it stay what they are.
  for (const at of [...lists].toSorted((a, b) => b - a)) {
    const { nodeBefore, nodeAfter: list } = doc.resolve(at)
    const isNumbered = list!.type.name === 'orderedList'
    // Who types "1." below a numbered list begins another one.
    const item = before.resolve(back.map(at + 1))
    const wasThere = item.nodeAfter === list!.firstChild
    if (nodeBefore?.type === list!.type && (wasThere || !isNumbered)) tr.join(at)
    else if (isNumbered && wasThere && item.index() > 0) {
      const start = doc.resolve(mapping.map(item.before()))
      const first = start.nodeAfter
      const isPart = first?.type === list!.type && start.pos < at && start.sameParent(doc.resolve(at))
      if (isPart) tr.setNodeAttribute(at, 'start', Number(first.attrs.start) + first.childCount)
    }
  }
}
