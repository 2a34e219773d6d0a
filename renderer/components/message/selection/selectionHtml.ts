import { findFormulas, readShownSource, showSources, toLines } from '../markdown/elements/formulaSources'
import { fitToContent, isPartOfFormula, toElement, TOOLS } from './fitToContent'
import { keepDigits } from './keepDigits'
import { keepFirstItem } from './keepFirstItem'
import { keepFirstMarks, leaveFirstStep } from './listMarks'
import { bracketNumbers, isField, readWritten } from './readWritten'
import { sayDirections } from './sayDirections'
import { writeTicks } from './writeTicks'

/** Says in the HTML of a copy that it comes from this program, and that notes may take it as it is. */
export const OWN_COPY = 'data-note-copy'

/** What a text keeps of its look wherever it is put. */
const MEANING = new Set(
  'href src alt colspan rowspan start dir align data-type data-checked latex'.split(' '),
)
const MARKS = new Set('A B CODE DEL EM I KBD MARK PRE S STRONG SUB SUP U'.split(' '))
const BLOCKS = new Set('H1 H2 H3 H4 H5 H6 LI'.split(' '))
const FRAMES = new Set(['OL', 'UL', 'TABLE', 'TBODY', 'THEAD', 'TR'])

/**
 * What is selected, formatted and without the colours and letters of this page: in a mail the browser's own copy would be
 * white on black. `range` is what can be seen of `selected`.
 */
function selectionHtml(range: Range, selected: Range): string {
  const copy = document.createElement('div')
  copy.append(range.cloneContents())
  const [inner, outer] = [range, selected].map((part) => toElement(part.commonAncestorContainer))
  // A part of a bold word is bold, some rows of a table are a table, and a heading is one that was selected with its end.
  for (let element = inner; element; element = element.parentElement) {
    const first = copy.firstChild
    const isFrame = FRAMES.has(element.tagName) && (element === inner || needsFrame(first))
    const isWhole =
      BLOCKS.has(element.tagName) && element !== outer && outer!.contains(element) && !isList(first)
    const isCode = element.matches('.code-block')
    if (!isFrame && !isWhole && !isCode && !MARKS.has(element.tagName)) continue
    const isPartOfLine = isCode && !copy.querySelector('.line-content')
    const shell = isPartOfLine ? document.createElement('code') : (element.cloneNode(false) as Element)
    shell.append(...copy.childNodes)
    copy.append(shell)
  }
  keepFirstMarks(copy, range)
  leaveFirstStep(copy)
  keepColumns(copy, range)
  for (const typed of copy.querySelectorAll('.whitespace-pre-wrap')) writeLineBreaks(typed)
  return formatCopy(copy)
}

function writeLineBreaks(typed: Element): void {
  const walker = document.createTreeWalker(typed, NodeFilter.SHOW_TEXT)
  const texts: Text[] = []
  while (walker.nextNode()) texts.push(walker.currentNode as Text)
  for (const text of texts) text.replaceWith(...toLines(text.data))
}

const isList = (node: Node | null): boolean =>
  node instanceof HTMLOListElement || node instanceof HTMLUListElement

const needsFrame = (node: Node | null): boolean =>
  node instanceof HTMLLIElement ||
  node instanceof HTMLTableRowElement ||
  node instanceof HTMLTableSectionElement

/** The rows where a selection begins and ends keep their columns, though it has only some of their cells. */
function keepColumns(copy: Element, range: Range): void {
  const rows = copy.querySelectorAll('tr')
  const fill = (place: Node, copied: HTMLTableRowElement | undefined, side: 'append' | 'prepend') => {
    const row = toElement(place)?.closest('tr')
    if (!row || !copied || row.contains(range.commonAncestorContainer)) return
    const missing = row.cells.length - copied.cells.length
    copied[side](...Array.from({ length: missing }, () => row.cells[0]!.cloneNode()))
  }
  fill(range.startContainer, rows[0], 'prepend')
  fill(range.endContainer, [...rows].at(-1), 'append')
}

/** The HTML of a copied part of the page, with no more than its meaning. */
export function formatCopy(copy: Element): string {
  nameBlocks(copy)
  for (const tool of copy.querySelectorAll(TOOLS)) tool.remove()
  for (const head of copy.querySelectorAll('thead:not(:has(th:not(:empty)))')) head.remove()
  for (const element of copy.querySelectorAll('*')) {
    for (const name of element.getAttributeNames()) {
      const isLanguage = name === 'class' && element.className.startsWith('language-')
      if (!MEANING.has(name) && !isLanguage) element.removeAttribute(name)
    }
  }
  sayDirections(copy)
  keepDigits(copy)
  writeTicks(copy)
  if (!copy.firstElementChild) copy.innerHTML = `<span>${copy.innerHTML}</span>`
  copy.firstElementChild!.setAttribute(OWN_COPY, '')
  keepFirstItem(copy)
  return copy.innerHTML
}

/** What the page draws in its own way becomes what notes and other programs know. */
function nameBlocks(copy: Element): void {
  // The name of the footnotes is only said: a line shows where they begin.
  for (const name of copy.querySelectorAll('.footnotes > .sr-only'))
    name.replaceWith(document.createElement('hr'))
  for (const formula of copy.querySelectorAll<HTMLElement>('.formula')) {
    const { source, signs } = readShownSource(formula)
    if (!source.startsWith('$')) {
      formula.replaceWith(source)
      continue
    }
    const isBlock = 'display' in formula.dataset
    const named = document.createElement(isBlock ? 'div' : 'span')
    // Notes take the source, and other programs show the text.
    named.append(...toLines(signs))
    named.dataset.type = isBlock ? 'block-math' : 'inline-math'
    named.setAttribute('latex', source.replaceAll(/^\$+|\$+$/g, ''))
    formula.replaceWith(named)
    if (isBlock && named.parentElement instanceof HTMLParagraphElement) takeOut(named, named.parentElement)
  }
  for (const block of copy.querySelectorAll('.code-block')) {
    const lines = [...block.querySelectorAll('.line-content')]
    if (lines.length === 0) continue
    const code = document.createElement('code')
    code.textContent = lines.map(({ textContent }) => textContent).join('\n')
    const language = block.querySelector('.code-bar')?.firstElementChild?.textContent
    if (language) code.className = `language-${language}`
    const frame = document.createElement('pre')
    frame.append(code)
    block.replaceWith(frame)
  }
  for (const box of copy.querySelectorAll<HTMLInputElement>('li input[type=checkbox]')) {
    const item = box.closest('li')!
    item.dataset.type = 'taskItem'
    item.dataset.checked = `${box.checked}`
    item.parentElement!.dataset.type = 'taskList'
    box.remove()
  }
  // Word processors don't strike what stands in "del".
  for (const deleted of copy.querySelectorAll('del')) {
    const struck = document.createElement('s')
    struck.append(...deleted.childNodes)
    deleted.replaceWith(struck)
  }
  for (const cell of copy.querySelectorAll<HTMLElement>('th, td')) {
    if (cell.style.textAlign) cell.setAttribute('align', cell.style.textAlign)
  }
  // Pictures of this computer, and places within the page.
  const isOpen = (address: string) =>
    /^(?:https?|mailto):/.test(address) && !address.startsWith(location.origin)
  for (const picture of copy.querySelectorAll('img')) if (!isOpen(picture.src)) picture.remove()
  for (const link of copy.querySelectorAll('a')) if (!isOpen(link.href)) link.removeAttribute('href')
}

/** Whoever reads the copy would end the paragraph here, and have an empty one behind the rest. */
function takeOut(block: Element, paragraph: HTMLParagraphElement): void {
  const rest = document.createRange()
  rest.setStartAfter(block)
  rest.setEndAfter(paragraph)
  const behind = rest.extractContents().firstElementChild!
  paragraph.after(block, behind)
  for (const part of [paragraph, behind]) if (!part.hasChildNodes()) part.remove()
}

/** For the copying of a selection in messages. */
export function copySelection(
  event: Pick<ClipboardEvent, 'clipboardData' | 'defaultPrevented' | 'preventDefault'>,
): void {
  const selection = getSelection()
  if (event.defaultPrevented || !event.clipboardData || !selection || selection.isCollapsed) return
  if (isField(selection.getRangeAt(0).commonAncestorContainer) || isPartOfFormula(selection)) return
  const selected = selection.getRangeAt(0).cloneRange()
  const range = fitToContent(selected)
  if (!range) return
  const restore = showSources(findFormulas(range))
  event.clipboardData.setData('text/plain', readWritten(selection, range))
  if (hasFormats(range)) {
    const restoreNumbers = bracketNumbers(range)
    event.clipboardData.setData('text/html', selectionHtml(range, selected))
    restoreNumbers()
  }
  event.preventDefault()
  restore()
}

/** Questions, outputs of tools and plain translations are text, which keeps its lines and blanks everywhere. */
function hasFormats(range: Range): boolean {
  const inner = toElement(range.commonAncestorContainer)!
  const texts = [...inner.querySelectorAll('.markdown')]
  return inner.closest('.markdown') !== null || texts.some((text) => range.intersectsNode(text))
}
