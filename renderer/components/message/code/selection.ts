/** A selection by the lines and characters of the text, whatever is drawn of it. */
interface SavedSelection {
  startLine: number
  startOffset: number
  endLine: number
  endOffset: number
}

/** The window's selection when it lies in this viewer. */
export function saveSelection(viewer: Element): SavedSelection | undefined {
  const selection = getSelection()
  if (!selection || selection.isCollapsed || selection.rangeCount === 0) return undefined
  const range = selection.getRangeAt(0)
  if (!viewer.contains(range.commonAncestorContainer)) return undefined
  const start = placeOf(range.startContainer, range.startOffset)
  const end = placeOf(range.endContainer, range.endOffset)
  return (
    start &&
    end && { startLine: start.line, startOffset: start.offset, endLine: end.line, endOffset: end.offset }
  )
}

/** The lines of this viewer at which a selection begins or ends; it may go on outside. */
export function selectedEnds(viewer: Element): number[] {
  const selection = getSelection()
  if (!selection || selection.isCollapsed) return []
  const ends = [selection.anchorNode, selection.focusNode].flatMap((node) => {
    const row = node && viewer.contains(node) && rowOf(node)
    return row ? [Number(row.getAttribute('data-index'))] : []
  })
  return ends.toSorted((a, b) => a - b)
}

const rowOf = (node: Node): Element | null | undefined =>
  (node instanceof Element ? node : node.parentElement)?.closest('[data-index]')

function placeOf(node: Node, offset: number): { line: number; offset: number } | undefined {
  const row = rowOf(node)
  if (!row) return undefined
  const before = document.createRange()
  before.selectNodeContents(row.querySelector('.line-content') ?? row)
  // A boundary in the line number counts as the beginning of the line.
  if (before.comparePoint(node, offset) < 0) before.collapse(true)
  else before.setEnd(node, offset)
  return { line: Number(row.getAttribute('data-index')), offset: before.toString().length }
}

export function textOfSelection(
  lines: readonly string[],
  { startLine, startOffset, endLine, endOffset }: SavedSelection,
): string {
  const selected = Array.from(
    { length: endLine - startLine + 1 },
    (_, index) => lines[startLine + index] ?? '',
  )
  selected[selected.length - 1] = selected.at(-1)!.slice(0, endOffset)
  selected[0] = selected[0]!.slice(startOffset)
  return selected.join('\n')
}
