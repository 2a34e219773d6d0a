/** Belongs to the page, not to what was said. */
export const TOOLS =
  'button, svg, style, script, .sr-only, .code-bar, .line-number, [aria-hidden=true], [data-ui~="chat.message-toolbar"], [data-ui="chat.speaker"]'
const UNSEEN = `${TOOLS}, details:not([open]) > :not(summary)`
/** What is copied whole or not at all. */
const UNITS = '.formula, sup[data-citation], [data-footnote-ref], rt, img, [data-composer-token-kind]'

export const toElement = (node: Node): Element | null => (node instanceof Element ? node : node.parentElement)

/**
 * The selected range from the first to the last thing that it shows. Many begin at the end of the line above, and three
 * clicks select the very beginning of the next paragraph: it would be an empty line, item or cell in the copy.
 */
export function fitToContent(selected: Range): Range | undefined {
  const [first, last] = findEnds(selected)
  if (!first || !last) return undefined
  const range = selected.cloneRange()
  if (first instanceof Element) range.setStartBefore(first)
  else if (first !== range.startContainer) range.setStart(first, 0)
  if (last instanceof Element) range.setEndAfter(last)
  else if (last !== range.endContainer) range.setEnd(last, last.textContent!.length)
  return range
}

function findEnds(range: Range): (Node | null)[] {
  const inner = toElement(range.commonAncestorContainer)!
  const root = inner.closest(UNITS)?.parentElement ?? inner
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT, (node) => {
    if (!range.intersectsNode(node)) return NodeFilter.FILTER_REJECT
    if (node instanceof Element && node.matches(UNSEEN)) return NodeFilter.FILTER_REJECT
    if (node instanceof Element && !node.matches(UNITS)) return NodeFilter.FILTER_SKIP
    return node.nodeName === 'IMG' || /[^\s\u200B]/.test(readPart(range, node))
      ? NodeFilter.FILTER_ACCEPT
      : NodeFilter.FILTER_REJECT
  })
  const first = walker.firstChild()
  walker.currentNode = root
  return [first, walker.lastChild()]
}

/** What the range has of a node. */
function readPart(range: Range, node: Node): string {
  const part = document.createRange()
  part.selectNodeContents((node instanceof Element && node.querySelector('.katex-html')) || node)
  if (part.comparePoint(range.startContainer, range.startOffset) === 0)
    part.setStart(range.startContainer, range.startOffset)
  if (part.comparePoint(range.endContainer, range.endOffset) <= 0)
    part.setEnd(range.endContainer, range.endOffset)
  return part.toString()
}

/** Whether these are a few signs of a formula. What stands above or below others is a line of its own to the browser. */
export function isPartOfFormula(selection: Selection): boolean {
  const formula = toElement(selection.getRangeAt(0).commonAncestorContainer)?.closest('.formula')
  const signs = selection.toString().trim()
  return (
    Boolean(formula) &&
    !signs.includes('\n') &&
    signs !== formula!.querySelector('.katex-html')?.textContent.trim()
  )
}
