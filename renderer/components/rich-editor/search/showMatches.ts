import type { EditorView } from '@tiptap/pm/view'

import { revealInNestedAreas } from '../../message/find'
import type { NoteMatch } from './findInNote'

const MATCHES_HIGHLIGHT = 'note-matches'
const CURRENT_HIGHLIGHT = 'note-current-match'

function rangeOf(view: EditorView, { from, to }: NoteMatch): Range {
  const range = document.createRange()
  const [start, end] = [view.domAtPos(from, 1), view.domAtPos(to, -1)]
  range.setStart(start.node, start.offset)
  range.setEnd(end.node, end.offset)
  return range
}

/** A letter stands ten thousands of times in a book, and nobody sees all of them. */
const MARKED_AROUND = 500

/** The marks lie over the text, so that the editor doesn't take them for a change. */
export function markMatches(view: EditorView, matches: readonly NoteMatch[], index: number): void {
  const current = matches[index]
  const others = matches
    .slice(Math.max(0, index - MARKED_AROUND), index + MARKED_AROUND)
    .filter((match) => match !== current)
    .map((match) => rangeOf(view, match))
  CSS.highlights.set(MATCHES_HIGHLIGHT, new Highlight(...others))
  CSS.highlights.set(CURRENT_HIGHLIGHT, new Highlight(...(current ? [rangeOf(view, current)] : [])))
}

export function clearMarks(): void {
  CSS.highlights.delete(MATCHES_HIGHLIGHT)
  CSS.highlights.delete(CURRENT_HIGHLIGHT)
}

/** The search itself lies over the text up there. */
const SEARCH_HEIGHT = 90

/** Blocks near the place have their heights only once they are drawn, so that one step may end somewhere else. */
const STEPS = 5

export async function scrollToMatch(
  view: EditorView,
  match: NoteMatch,
  container: HTMLElement,
): Promise<void> {
  const { doc } = view.state
  for (let step = 0; step < STEPS && !view.isDestroyed && view.state.doc === doc; step += 1) {
    const range = rangeOf(view, match)
    const frame = container.getBoundingClientRect()
    const { top, bottom } = range.getBoundingClientRect()
    // Neighbours in sight don't move the text.
    if (top < frame.top + SEARCH_HEIGHT || bottom > frame.bottom)
      container.scrollBy({ top: top - frame.top - container.clientHeight / 3, behavior: 'instant' })
    revealInNestedAreas(range, container)
    await new Promise(requestAnimationFrame)
  }
}
