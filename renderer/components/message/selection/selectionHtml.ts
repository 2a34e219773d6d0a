/** Belongs to the page, not to what was said. */
const TOOLS =
  'button, svg, style, script, .code-bar, .line-number, [aria-hidden=true], [data-ui~="chat.message-toolbar"]'
/** What a text keeps of its look wherever it is put. */
const MEANING = new Set(['href', 'src', 'alt', 'colspan', 'rowspan', 'start', 'dir'])
const MARKS = new Set(['A', 'B', 'CODE', 'DEL', 'EM', 'I', 'PRE', 'S', 'STRONG', 'SUB', 'SUP'])
const FRAMES = new Set(['OL', 'UL', 'TABLE', 'TBODY', 'THEAD', 'TR'])

/**
 * What is selected, formatted and without the colours and letters of this page: in a mail the browser's own copy would be
 * white on black.
 */
function selectionHtml(selection: Selection): string {
  const range = selection.getRangeAt(0)
  let content: Node = range.cloneContents()
  const common = range.commonAncestorContainer
  const inner = common instanceof Element ? common : common.parentElement
  // A part of a bold word is bold, and some rows of a table are a table.
  for (let element = inner; element; element = element.parentElement) {
    const isFrame = FRAMES.has(element.tagName) && (element === inner || isPartOfTable(content))
    if (!isFrame && !MARKS.has(element.tagName)) continue
    const shell = element.cloneNode(false)
    shell.appendChild(content)
    content = shell
  }
  const copy = document.createElement('div')
  copy.append(content)
  for (const tool of copy.querySelectorAll(TOOLS)) tool.remove()
  for (const element of copy.querySelectorAll('*')) {
    for (const name of element.getAttributeNames()) if (!MEANING.has(name)) element.removeAttribute(name)
  }
  return copy.innerHTML
}

const isPartOfTable = (node: Node): boolean =>
  node instanceof HTMLTableRowElement || node instanceof HTMLTableSectionElement

/** For the copying of a selection in messages. */
export function copySelection(
  event: Pick<ClipboardEvent, 'clipboardData' | 'defaultPrevented' | 'preventDefault'>,
): void {
  const selection = getSelection()
  if (event.defaultPrevented || !event.clipboardData || !selection || selection.isCollapsed) return
  // Formulas are copied by their source, which has a way of its own.
  const range = selection.getRangeAt(0)
  if (range.cloneContents().querySelector('.formula') || isField(range.commonAncestorContainer)) return
  event.clipboardData.setData('text/plain', selection.toString())
  event.clipboardData.setData('text/html', selectionHtml(selection))
  event.preventDefault()
}

const isField = (node: Node): boolean =>
  (node instanceof Element ? node : node.parentElement)?.closest('input, textarea, [contenteditable=true]') !=
  null
