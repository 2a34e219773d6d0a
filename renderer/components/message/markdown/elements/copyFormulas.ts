import { withPlainBlanks } from '../syntax/remarkFigures'

/**
 * Copies formulas as they were written. What the browser would take from the page are their letters, each on a line of
 * its own, and twice.
 */
export function copyFormulas(event: ClipboardEvent): void {
  const selection = getSelection()
  if (event.defaultPrevented || !event.clipboardData || !selection || selection.rangeCount === 0) return
  const range = selection.getRangeAt(0)
  const formulas = findFormulas(range)
  // Whoever selects a part of a formula wants just that.
  if (formulas.length === 0 || formulas[0]!.contains(range.commonAncestorContainer)) return

  const restore = showSources(formulas, range.startContainer)
  const copy = document.createElement('div')
  copy.append(range.cloneContents())
  event.clipboardData.setData('text/plain', withPlainBlanks(selection.toString()))
  event.clipboardData.setData('text/html', htmlOf(copy))
  event.preventDefault()
  restore()
}

export const findFormulas = (range: Range): Element[] =>
  [...document.querySelectorAll('.formula')].filter((formula) => range.intersectsNode(formula))

/** The sources take the place of the formulas until the answered function is called. */
export function showSources(formulas: readonly Element[], start?: Node): () => void {
  const sources = formulas.map((formula) => {
    const source = document.createElement('span')
    source.textContent = sourceOf(formula)
    // Behind where the selection begins, or it would not be selected.
    if (start && formula.contains(start)) formula.append(source)
    else formula.prepend(source)
    formula.toggleAttribute('data-copied', true)
    return source
  })
  return () => {
    for (const [index, formula] of formulas.entries()) {
      sources[index]!.remove()
      formula.removeAttribute('data-copied')
    }
  }
}

/** Of a copy in which formulas show their sources. */
export function htmlOf(copy: Element): string {
  for (const element of copy.querySelectorAll('.katex, .code-bar, button')) element.remove()
  return copy.innerHTML
}

/** The source that `showSources` has put there. */
export const shownSourceOf = (formula: Element): string =>
  formula.querySelector(':scope > span:not([class])')?.textContent ?? ''

function sourceOf(formula: Element): string {
  const mark = formula.hasAttribute('data-display') ? '$$' : '$'
  return `${mark}${formula.querySelector('annotation')!.textContent}${mark}`
}
