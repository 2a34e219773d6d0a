import { writeFigures } from '@shared/markdown/formulas'
import { mendTex } from '@shared/markdown/mendTex'
import { writeInSigns } from '@shared/markdown/writeInSigns'

export const findFormulas = (range: Range): Element[] =>
  [...document.querySelectorAll('.formula')].filter((formula) => range.intersectsNode(formula))

/**
 * The sources take the place of the formulas until the answered function is called. What the browser would copy are their
 * letters, each on a line of its own, and twice.
 */
export function showSources(formulas: readonly Element[]): () => void {
  const sources = formulas.map((formula) => {
    const source = document.createElement('span')
    source.textContent = sourceOf(formula)
    source.dataset['signs'] = writeInSigns(formula.querySelector('semantics > :first-child')!)
    formula.prepend(source)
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

/** The source that `showSources` has put there, and the same in signs. */
export function readShownSource(formula: Element): { source: string; signs: string } {
  const shown = formula.querySelector<HTMLElement>(':scope > span:not([class])')
  return { source: shown?.textContent ?? '', signs: shown?.dataset['signs'] ?? '' }
}

/** As an element shows them; a formula has one for each equation. */
export const toLines = (text: string): (Node | string)[] =>
  text.split('\n').flatMap((line, index) => (index ? [document.createElement('br'), line] : [line]))

/** Other programs show the text of a copied note: what its formulas say, as long as they are drawn. */
export function writeDrawnFormulas(copy: ParentNode): void {
  const copied = copy.querySelectorAll('[latex]')
  if (copied.length === 0) return
  const drawn = [...document.querySelectorAll('.formula annotation')]
  for (const formula of copied) {
    const tex = mendTex(formula.getAttribute('latex')!)
    const source = drawn.find(({ textContent }) => textContent === tex)
    if (source) formula.replaceChildren(...toLines(writeInSigns(source.previousElementSibling!)))
  }
}

function sourceOf(formula: Element): string {
  const mark = formula.hasAttribute('data-display') ? '$$' : '$'
  const tex = formula.querySelector('annotation')!.textContent
  return (mark === '$' && writeFigures(tex)) || `${mark}${tex}${mark}`
}
