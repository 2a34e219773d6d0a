import { Extension, getChangedRanges } from '@tiptap/core'
import { isHistoryTransaction } from '@tiptap/pm/history'
import type { Node } from '@tiptap/pm/model'
import type { Transaction } from '@tiptap/pm/state'

/**
 * Lists between which nothing is left are one again, as after Enter and Backspace. What stands in a numbered one behind a text
 * that was taken out of it goes on counting.
 */
export const JoinLists = Extension.create({
  name: 'joinLists',
  dispatchTransaction({ transaction, next }) {
    if (transaction.docChanged && !isHistoryTransaction(transaction)) {
      joinLists(transaction)
      countOn(transaction)
    }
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
    const hasNumbers = isNumbered(list)
    // Who types "1." below a numbered list begins another one.
    const item = before.resolve(back.map(at + 1))
    const wasThere = item.nodeAfter === list!.firstChild
    if (nodeBefore?.type === list!.type && (wasThere || !hasNumbers)) tr.join(at)
    else if (hasNumbers && wasThere && item.index() > 0) {
      const start = doc.resolve(mapping.map(item.before()))
      const first = start.nodeAfter
      const isPart = first?.type === list!.type && start.pos < at && start.sameParent(doc.resolve(at))
      if (isPart) tr.setNodeAttribute(at, 'start', endOf(first))
    }
  }
}

const isNumbered = (node?: Node | null): node is Node => node?.type.name === 'orderedList'
const endOf = (list: Node): number => Number(list.attrs.start) + list.childCount

/** A list that goes on behind a text or picture still does when the one above it has another point, or one less. */
function countOn(tr: Transaction): void {
  const { before, doc, mapping } = tr
  const back = mapping.invert()
  const wentOn = (list: Node, at: number): boolean => {
    const $old = before.resolve(back.map(at))
    const above = $old.parent.children.slice(0, $old.index()).findLast(isNumbered)
    return !!above && !!$old.nodeAfter?.hasMarkup(list.type, list.attrs) && endOf(above) === list.attrs.start
  }
  for (const { oldRange, newRange } of getChangedRanges(tr)) {
    const $from = doc.resolve(newRange.from)
    const [from, to] = [before.resolve(oldRange.from), before.resolve(oldRange.to)]
    const isWithinText = $from.parent.isTextblock && newRange.to <= $from.end() && from.sameParent(to)
    for (let depth = isWithinText ? -1 : $from.depth; depth >= 0; depth--) {
      let next: number | undefined
      $from.node(depth).forEach((list, offset) => {
        if (!isNumbered(list)) return
        const at = $from.start(depth) + offset
        const isMoved = next !== undefined && next !== list.attrs.start && wentOn(list, at)
        if (isMoved) tr.setNodeAttribute(at, 'start', next)
        next = (isMoved ? next! : Number(list.attrs.start)) + list.childCount
      })
    }
  }
}
