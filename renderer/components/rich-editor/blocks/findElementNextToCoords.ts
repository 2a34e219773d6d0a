import type { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'

interface FoundElement {
  resultElement?: Element
  resultNode?: Node
  pos?: number
}

/** The block beside a point: looks along the line of the point, to the left or to the right. */
export function findElementNextToCoords({
  x,
  y,
  direction,
  editor: { view },
}: {
  x: number
  y: number
  direction?: string
  editor: Editor
}): FoundElement {
  const step = direction === 'left' ? -1 : 1
  for (let at = x; at > 0 && at < window.innerWidth; at += step) {
    const elements = document.elementsFromPoint(at, y)
    const [resultElement] = elements.slice(0, Math.max(0, elements.indexOf(view.dom)))
    if (!resultElement || !view.dom.contains(resultElement)) continue
    const pos = view.posAtDOM(resultElement, 0)
    const { doc } = view.state
    return {
      resultElement,
      resultNode: doc.nodeAt(Math.max(0, pos - 1)) ?? doc.nodeAt(pos) ?? undefined,
      pos,
    }
  }
  return {}
}
