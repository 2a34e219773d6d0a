/**
 * Copies formulas as they were written. What the browser would take from the page are their letters, each on a line of
 * its own, and twice.
 */
export function copyFormulas(event: ClipboardEvent): void {
  const selection = getSelection()
  if (event.defaultPrevented || !event.clipboardData || !selection || selection.rangeCount === 0) return
  const range = selection.getRangeAt(0)
  const formulas = [...document.querySelectorAll('.formula')].filter((formula) =>
    range.intersectsNode(formula),
  )
  // Whoever selects a part of a formula wants just that.
  if (formulas.length === 0 || formulas[0]!.contains(range.commonAncestorContainer)) return

  // The sources take the place of the formulas until the browser has read the selection.
  const sources = formulas.map((formula) => {
    const source = document.createElement('span')
    source.textContent = sourceOf(formula)
    if (formula.contains(range.startContainer)) formula.append(source)
    else formula.prepend(source)
    formula.toggleAttribute('data-copied', true)
    return source
  })
  const copy = document.createElement('div')
  copy.append(range.cloneContents())
  for (const element of copy.querySelectorAll('.katex, .code-bar, button')) element.remove()
  event.clipboardData.setData('text/plain', selection.toString())
  event.clipboardData.setData('text/html', copy.innerHTML)
  event.preventDefault()
  for (const [index, formula] of formulas.entries()) {
    sources[index]!.remove()
    formula.removeAttribute('data-copied')
  }
}

function sourceOf(formula: Element): string {
  const mark = formula.hasAttribute('data-display') ? '$$' : '$'
  return `${mark}${formula.querySelector('annotation')!.textContent}${mark}`
}
