import { withPlainBlanks } from '@shared/markdown/figures'

import { toElement } from './fitToContent'
import { writeListMarks } from './listMarks'

/**
 * The text of a range with all that the page draws beside it: numbers of steps and sources, readings and the names of files.
 * It is written into the page while `read` takes the text.
 */
export function readWritten(selection: Selection, range: Range, read = () => selection.toString()): string {
  const { anchorNode, anchorOffset, focusNode, focusOffset } = selection
  const restores = [
    bracketNumbers(range),
    bracketReadings(range),
    writeTokens(range),
    fillCells(range),
    leaveOutButtons(range),
  ]
  const marks = writeListMarks(range)
  selection.removeAllRanges()
  selection.addRange(range)
  const said = read()
  for (const restore of [marks.restore, ...restores]) restore()
  selection.setBaseAndExtent(anchorNode!, anchorOffset, focusNode!, focusOffset)
  const text = marks.first ? marks.first + said.trimStart() : said
  return withPlainBlanks(text)
    .replaceAll(FILLER + '\t', '\t')
    .replaceAll(/^\n+|\n+$/g, '')
}

/** "2 sources" and "Thinking" are no part of what was said. */
function leaveOutButtons(range: Range): () => void {
  const root = range.commonAncestorContainer
  const found = root instanceof Element ? [...root.querySelectorAll('button')] : []
  const buttons = found.filter((button) => range.intersectsNode(button))
  for (const { style } of buttons) style.userSelect = 'none'
  return () => {
    for (const button of buttons) {
      button.style.userSelect = ''
      if (!button.getAttribute('style')) button.removeAttribute('style')
    }
  }
}

const FILLER = '\u200B'

/** The browser leaves out an empty cell at the beginning of a row, and the others would stand in the wrong columns. */
function fillCells(range: Range): () => void {
  const root = range.commonAncestorContainer
  const found = root instanceof Element ? [...root.querySelectorAll(':is(td, th):first-child:empty')] : []
  const cells = found.filter((cell) => range.intersectsNode(cell) && cell.checkVisibility())
  for (const cell of cells) cell.append(FILLER)
  return () => {
    for (const cell of cells) cell.replaceChildren()
  }
}

/** Two numbers of sources and footnotes would be one, "31", and "1200" with its source "12001". */
export const bracketNumbers = (range: Range): (() => void) =>
  putBrackets(range, 'sup[data-citation], [data-footnote-ref]', ['[', ']'])

/** How a word is read stands above it on the page, and behind it in a plain text. */
const bracketReadings = (range: Range): (() => void) => putBrackets(range, 'rt', ['(', ')'])

/** The files and conversations that a question names are chips, which no selection takes along. */
function writeTokens(range: Range): () => void {
  const root = range.commonAncestorContainer
  const tokens =
    root instanceof Element ? [...root.querySelectorAll<HTMLElement>('[data-composer-token-kind]')] : []
  const written = tokens
    .filter((token) => range.intersectsNode(token) && !isField(token))
    .map((token) => {
      const name = document.createTextNode(token.textContent)
      token.before(name)
      token.style.display = 'none'
      return { token, name }
    })
  return () => {
    for (const { token, name } of written) {
      name.remove()
      token.style.display = ''
    }
  }
}

/** Around these elements, for as long as they are copied. */
function putBrackets(range: Range, selector: string, brackets: readonly [string, string]): () => void {
  const root = range.commonAncestorContainer
  const found = root instanceof Element ? [...root.querySelectorAll(selector)] : []
  const written = found
    .filter((element) => range.intersectsNode(element))
    .flatMap((element) => {
      const [opening, closing] = [new Text(brackets[0]), new Text(brackets[1])]
      element.prepend(opening)
      element.append(closing)
      return [opening, closing]
    })
  return () => {
    for (const bracket of written) bracket.remove()
  }
}

export const isField = (node: Node): boolean =>
  toElement(node)?.closest('input, textarea, [contenteditable=true]') != null
