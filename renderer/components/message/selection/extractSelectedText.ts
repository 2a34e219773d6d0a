import { copyOf, textOf } from './copyOf'

export const toElement = (node: Node): Element => (node instanceof Element ? node : node.parentElement!)

/** What is selected. A formula of which some is selected belongs to it wholly. */
export function selectedRange(selection: Selection): Range {
  const range = selection.getRangeAt(0).cloneRange()
  const [first, last] = [range.startContainer, range.endContainer].map((end) =>
    toElement(end).closest('.formula'),
  )
  if (first) range.setStartBefore(first)
  if (last) range.setEndAfter(last)
  return range
}

/** The selected text as the browser has it, but with the sources of formulas and without the numbers of lines. */
export function extractSelectedText(selection: Selection | null): string {
  if (!selection || selection.rangeCount === 0 || selection.isCollapsed) return ''
  const content = selectedRange(selection).cloneContents()
  const isPlain = !content.querySelector('.line-number, .katex-mathml')
  return isPlain ? selection.toString() : textOf(copyOf(content))
}
