import type { Editor } from '@tiptap/core'

/** Where a box may open: below `y`, or above `top`. In pixels of the window. */
export interface Anchor {
  /** The middle. */
  x: number
  y: number
  top: number
}

export function anchorOf(element: Element): Anchor {
  const { left, width, bottom, top } = element.getBoundingClientRect()
  return { x: left + width / 2, y: bottom, top }
}

export function anchorOfSelection({ view, state }: Editor): Anchor {
  const { left, bottom, top } = view.coordsAtPos(state.selection.from)
  return { x: left, y: bottom, top }
}
