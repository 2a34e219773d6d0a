import { fitToContent, TOOLS } from './fitToContent'
import { readWritten } from './readWritten'

const BLOCK =
  /^(?:address|article|aside|blockquote|dd|details|div|dl|dt|figcaption|figure|footer|h[1-6]|header|hr|li|main|ol|p|pre|section|summary|table|tr|ul)$/

/** The selected text as a person would type it: formulas by their source, code without the numbers of its lines. */
export function extractSelectedText(selection: Selection | null): string {
  if (!selection || selection.rangeCount === 0 || selection.isCollapsed) return ''
  const range = fitToContent(selection.getRangeAt(0))
  return range ? readWritten(selection, range, () => readText(selection, range)) : ''
}

function readText(selection: Selection, range: Range): string {
  const fragment = range.cloneContents()
  if (!fragment.querySelector('.line-number, .katex-mathml')) return selection.toString()
  // The names of tokens stand before them.
  for (const unread of fragment.querySelectorAll(`${TOOLS}, [data-composer-token-kind]`)) unread.remove()
  for (const source of fragment.querySelectorAll('.katex-mathml')) {
    const tex = source.querySelector('annotation')?.textContent
    if (tex) source.replaceWith(tex)
  }

  let text = ''
  const nodes = document.createTreeWalker(fragment, NodeFilter.SHOW_TEXT | NodeFilter.SHOW_ELEMENT)
  for (let node = nodes.nextNode(); node; node = nodes.nextNode()) {
    if (node instanceof Text) text += node.data
    else if (node instanceof Element) {
      const isLine = BLOCK.test(node.localName) || node.classList.contains('line')
      if (node.localName === 'br' || (isLine && text && !text.endsWith('\n'))) text += '\n'
      else if (/^t[dh]$/.test(node.localName) && text && !text.endsWith('\n')) text += '\t'
    }
  }
  return text
}
