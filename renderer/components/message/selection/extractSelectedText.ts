import { withPlainBlanks } from '@shared/markdown/figures'

import { bracketNumbers, bracketReadings, writeTokens } from './selectionHtml'

const BLOCK =
  /^(?:address|article|aside|blockquote|dd|details|div|dl|dt|figcaption|figure|footer|h[1-6]|header|hr|li|main|ol|p|pre|section|summary|table|tr|ul)$/

/** The selected text as a person would type it: formulas by their source, code without the numbers of its lines. */
export function extractSelectedText(selection: Selection | null): string {
  if (!selection || selection.rangeCount === 0 || selection.isCollapsed) return ''
  const range = selection.getRangeAt(0)
  const restores = [bracketNumbers(range), bracketReadings(range), writeTokens(range)]
  const text = readText(selection, range.cloneRange())
  for (const restore of restores) restore()
  return withPlainBlanks(text)
}

function readText(selection: Selection, range: Range): string {
  const formulaAt = (node: Node) => (node instanceof Element ? node : node.parentElement)?.closest('.katex')
  const [first, last] = [formulaAt(range.startContainer), formulaAt(range.endContainer)]
  if (first) range.setStartBefore(first)
  if (last) range.setEndAfter(last)

  const fragment = range.cloneContents()
  if (!fragment.querySelector('.line-number, .katex-mathml')) return selection.toString()
  // The names of tokens stand before them.
  for (const unread of fragment.querySelectorAll('.line-number, [data-composer-token-kind]')) unread.remove()
  for (const source of fragment.querySelectorAll('.katex-mathml')) {
    if (source.nextElementSibling?.classList.contains('katex-html')) source.nextElementSibling.remove()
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
    }
  }
  return text
}
