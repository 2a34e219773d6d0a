import { copyOf, htmlOf } from './copyOf'
import { extractSelectedText, selectedRange, toElement } from './extractSelectedText'

/** Formats around a selected word, and what makes a list, a table or code of some of its parts. */
const FRAMES =
  'a, b, code, del, em, i, ol, span, strong, sub, sup, table, tbody, thead, tr, u, ul, ' +
  '.code-block, .code-block :not(.line, .line *)'

/** Copies what is selected. The browser would take the colours of the page along: white letters on black in a mail. */
export function copySelection(event: ClipboardEvent): void {
  const selection = getSelection()
  if (event.defaultPrevented || !event.clipboardData || !selection || selection.isCollapsed) return
  const range = selectedRange(selection)
  let around = toElement(range.commonAncestorContainer)
  if (around.closest('input, textarea, [contenteditable=true]')) return
  event.preventDefault()
  // Three clicks select up to the next paragraph. Blanks at which no line may end can't be searched for.
  const text = extractSelectedText(selection).replace(/\n+$/, '').replaceAll('\u00A0', ' ')
  event.clipboardData.setData('text/plain', text)
  let content: Node = range.cloneContents()
  for (; around.matches(FRAMES); around = around.parentElement!) {
    const frame = around.cloneNode()
    frame.appendChild(content)
    content = frame
  }
  const copy = copyOf(content)
  // Questions and outputs of tools are text, which keeps its lines.
  if (around.closest('.markdown') || copy.querySelector('.markdown'))
    event.clipboardData.setData('text/html', htmlOf(copy))
}
