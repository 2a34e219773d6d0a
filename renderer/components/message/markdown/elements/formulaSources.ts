import { writeFigures } from '@shared/markdown/formulas'

export const findFormulas = (range: Range): Element[] =>
  [...document.querySelectorAll('.formula')].filter((formula) => range.intersectsNode(formula))

/**
 * The sources take the place of the formulas until the answered function is called. What the browser would copy are their
 * letters, each on a line of its own, and twice.
 */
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

/** The source that `showSources` has put there. */
export const shownSourceOf = (formula: Element): string =>
  formula.querySelector(':scope > span:not([class])')?.textContent ?? ''

function sourceOf(formula: Element): string {
  const mark = formula.hasAttribute('data-display') ? '$$' : '$'
  const tex = formula.querySelector('annotation')!.textContent
  return (mark === '$' && writeFigures(tex)) || `${mark}${tex}${mark}`
}
