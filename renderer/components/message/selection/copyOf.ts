/** Says in the HTML of a copy that it comes from an answer, so that notes take it with its formats. */
export const ANSWER_COPY = 'data-answer-copy'

/** Stands on the page alone. */
const UNREAD =
  'figcaption, .line-number, .select-none, .sr-only, [aria-hidden=true], thead:not(:has(th:not(:empty)))'

/** A cloned part of the page as others can read it: formulas are TeX, and code has no numbers of lines. */
export function copyOf(content: Node): HTMLElement {
  const copy = document.createElement('div')
  copy.append(content)
  for (const formula of copy.querySelectorAll<HTMLElement>('.formula')) {
    const source = document.createElement('span')
    source.textContent = formula.querySelector('annotation')!.textContent
    source.dataset.type = 'display' in formula.dataset ? 'block-math' : 'inline-math'
    source.setAttribute('latex', source.textContent)
    formula.replaceWith(source)
  }
  for (const lines of copy.querySelectorAll('.code-lines')) {
    const code = document.createElement('code')
    code.className = `language-${lines.closest('.code-block')?.ariaLabel}`
    code.textContent = Array.from(lines.querySelectorAll('.line-content'), (line) => line.textContent).join(
      '\n',
    )
    const block = document.createElement('pre')
    block.append(code)
    lines.replaceWith(block)
  }
  for (const unread of copy.querySelectorAll(UNREAD)) unread.remove()
  return copy
}

const BLOCKS =
  'address, article, aside, blockquote, dd, details, div, dl, dt, figure, footer, h1, h2, h3, h4, h5, h6, ' +
  'header, hr, li, main, ol, p, pre, section, summary, table, tr, ul, .line, [data-type=block-math]'

/** The text of a copy: a line for each block, and a tab between the cells of a table. */
export function textOf(copy: Node): string {
  let text = ''
  const nodes = document.createTreeWalker(copy, NodeFilter.SHOW_TEXT | NodeFilter.SHOW_ELEMENT)
  for (let node = nodes.nextNode(); node; node = nodes.nextNode()) {
    // Markdown parts its blocks and lines by one more line end.
    if (node instanceof Text) text += node.data === '\n' && text.endsWith('\n') ? '' : node.data
    else if (node instanceof HTMLElement) {
      const beginsLine = node.matches(BLOCKS) && text && !text.endsWith('\n')
      if (beginsLine || node.matches('br')) text += '\n'
      else if (node.matches(':is(td, th) + *')) text += '\t'
    }
  }
  return text
}

/** A copy of a table and the texts of its cells, without the numbers of sources: figures have to stay figures. */
export function readTable(table: HTMLTableElement): { copy: HTMLElement; rows: string[][] } {
  const copy = copyOf(table.cloneNode(true))
  for (const number of copy.querySelectorAll('sup[data-citation], sup:has([data-footnote-ref])'))
    number.remove()
  const read = (cell: HTMLElement) => textOf(cell).replaceAll('\u00A0', ' ').trim()
  return { copy, rows: Array.from(copy.querySelectorAll('tr'), ({ cells }) => Array.from(cells, read)) }
}

/** The formats of a copy, without the colours and fonts of the page. */
export function htmlOf(copy: HTMLElement): string {
  for (const box of copy.querySelectorAll<HTMLInputElement>('li input[type=checkbox]')) {
    const item = box.closest('li')!
    item.dataset.type = 'taskItem'
    item.dataset.checked = `${box.checked}`
    item.parentElement!.dataset.type = 'taskList'
  }
  for (const button of copy.querySelectorAll('button')) button.replaceWith(...button.childNodes)
  for (const link of copy.querySelectorAll('a')) link.removeAttribute('title')
  // Nobody else reaches the pictures of this computer.
  for (const picture of copy.querySelectorAll('img')) {
    if (!picture.src.startsWith('http') || picture.src.startsWith(location.origin)) picture.remove()
  }
  for (const typed of copy.querySelectorAll<HTMLElement>('.whitespace-pre-wrap'))
    typed.style.whiteSpace = 'pre-wrap'
  for (const block of copy.children) block.setAttribute('dir', 'auto')
  copy.firstElementChild?.setAttribute(ANSWER_COPY, '')
  return copy.innerHTML
}
