import type { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'

interface FoundElement {
  resultElement?: Element
  resultNode?: Node
  pos?: number
}

/** The block of the text at a height of the window; none between two blocks. */
export function findElementNextToCoords({ y, editor }: { y: number; editor: Editor }): FoundElement {
  const { dom, state } = editor.view
  // To ask the page what lies under a point takes it long in a long note.
  const { children } = dom
  let [first, end] = [0, children.length]
  while (first < end) {
    const middle = (first + end) >> 1
    if (children[middle]!.getBoundingClientRect().bottom <= y) first = middle + 1
    else end = middle
  }
  const resultElement = children[first]
  if (!resultElement || resultElement.getBoundingClientRect().top > y) return {}
  const pos = editor.view.posAtDOM(resultElement, 0)
  const resultNode = state.doc.nodeAt(Math.max(0, pos - 1)) ?? state.doc.nodeAt(pos) ?? undefined
  return { resultElement, resultNode, pos }
}
