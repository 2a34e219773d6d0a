const HIGHLIGHT = 'global-search-preview'
/** What is drawn for the eye alone, or written twice. */
const TEXT_NODE_PARENT_SKIP_SELECTOR = 'script, style, button, [aria-hidden=true], .katex-mathml'

/** The places in a text at which the expression (with the flag "g") finds something. */
function highlightTextNode(node: Text, regex: RegExp): Range[] {
  return Array.from(node.data.matchAll(regex))
    .filter(([match]) => match)
    .map(({ index, 0: match }) => {
      const range = document.createRange()
      range.setStart(node, index)
      range.setEnd(node, index + match.length)
      return range
    })
}

/**
 * Marks what was found in a message that is shown, and answers the function that ends it. The marks lie over the text
 * instead of in it: the elements belong to React, which would stumble over others between them.
 */
export function highlightPreviewMatches(root: HTMLElement, regex: RegExp): () => void {
  const mark = () => {
    const texts = document.createTreeWalker(root, NodeFilter.SHOW_TEXT)
    const ranges: Range[] = []
    while (texts.nextNode()) {
      const node = texts.currentNode as Text
      const isSkipped = node.parentElement?.closest(TEXT_NODE_PARENT_SKIP_SELECTOR)
      if (!isSkipped && node.data.trim()) ranges.push(...highlightTextNode(node, regex))
    }
    CSS.highlights.set(HIGHLIGHT, new Highlight(...ranges))
    return ranges
  }
  const place = mark()[0]?.startContainer.parentElement
  // What is out of sight is only laid out when it is asked for; until then the text ends too early to scroll there.
  place?.getBoundingClientRect()
  place?.scrollIntoView({ block: 'center' })
  // Code is coloured a little later than it is shown.
  const observer = new MutationObserver(mark)
  observer.observe(root, { childList: true, subtree: true, characterData: true })
  return () => {
    observer.disconnect()
    CSS.highlights.delete(HIGHLIGHT)
  }
}
