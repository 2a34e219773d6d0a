/** Word processors, spreadsheets and the mail programs that write with them say who they are. */
const OFFICE =
  /content="?(?:LibreOffice|OpenOffice|Microsoft (?:Word|Excel))|urn:schemas-microsoft-com:office:(?:word|excel)|docs-internal-guid|google-sheets-html-origin/i
export const isFromOffice = (html: string): boolean => OFFICE.test(html)

const FORMATS =
  'h1, h2, h3, h4, h5, h6, ul, ol, table, img, a[href], b, strong, i, em, u, s, strike, sub, sup, ' +
  '[style*="font-weight:700"], [style*="font-style:italic"], [style*="text-decoration:line-through"]'

/**
 * What was copied from an office program, as a note can take it: with its headings, lists and tables. Undefined when it comes
 * from elsewhere, or has no formats: such a text may be Markdown.
 */
export function readOfficeCopy(html: string): string | undefined {
  if (!isFromOffice(html)) return undefined
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  // Around all that comes from there is a "bold" that isn't.
  const whole = body.querySelector('b[id^=docs-internal-guid]')
  whole?.replaceWith(...whole.childNodes)
  nameLists(body)
  nestLists(body)
  // A link has its line by itself.
  for (const line of body.querySelectorAll('a[href] u, u:has(> a[href]:only-child)'))
    if (line.closest('a') || line.textContent === line.firstElementChild!.textContent)
      line.replaceWith(...line.childNodes)
  // Its pictures are files that go when the program does.
  for (const picture of body.querySelectorAll('img')) if (!/^https?:/.test(picture.src)) picture.remove()
  for (const line of body.querySelectorAll('p'))
    if (!line.textContent.trim() && !line.querySelector('img')) line.remove()
  for (const table of body.querySelectorAll('table')) {
    const cells = table.querySelectorAll('td, th')
    if (cells.length === 1) table.replaceWith(...cells[0]!.childNodes)
    // Mails are laid out by tables within tables.
    else if (table.querySelector('table')) table.replaceWith(...[...table.rows].flatMap(toBlocks))
    else straighten(table)
  }
  return body.querySelector(FORMATS) ? body.innerHTML : undefined
}

const toBlocks = ({ cells }: HTMLTableRowElement): Element[] =>
  Array.from(cells, (cell) => {
    const block = document.createElement('div')
    block.append(...cell.childNodes)
    return block
  })

/** A note has no merged cells and no widths, and its first row names the columns and says how they stand. */
function straighten(table: HTMLTableElement): void {
  for (const widths of table.querySelectorAll('colgroup, col')) widths.remove()
  const rows = [...table.rows]
  for (const cell of rows.flatMap((row) => [...row.cells])) {
    cell.align ||= cell.querySelector<HTMLParagraphElement>('p[align]')?.align ?? ''
    if (cell.align === 'left') cell.removeAttribute('align')
    const { colSpan, rowSpan } = cell
    for (const name of ['colspan', 'width', 'style']) cell.removeAttribute(name)
    toLines(cell)
    for (let more = 1; more < colSpan; more++) {
      const empty = document.createElement('td')
      empty.rowSpan = rowSpan
      cell.after(empty)
    }
  }
  rows.forEach((row, at) => {
    for (const [column, cell] of [...row.cells].entries()) {
      const below = rows.slice(at + 1, at + cell.rowSpan)
      cell.removeAttribute('rowspan')
      for (const { cells } of below) {
        const place = cells[column]
        if (place) place.before(document.createElement('td'))
        else cells[column - 1]?.after(document.createElement('td'))
      }
    }
  })
  const [first, ...others] = rows
  for (const [column, cell] of [...(first?.cells ?? [])].entries()) {
    const name = document.createElement('th')
    // A name often stands in the middle above a column that does not.
    const filled = others.map(({ cells }) => cells[column]).find((below) => below?.textContent.trim())
    name.align = (filled ?? cell).align
    name.append(...cell.childNodes)
    cell.replaceWith(name)
  }
}

/** A cell has room for lines alone. */
function toLines(cell: HTMLTableCellElement): void {
  for (const list of cell.querySelectorAll<HTMLOListElement>('ul, ol')) {
    for (const [index, item] of [...list.children].entries()) {
      const sign = list.tagName === 'OL' ? `${list.start + index}. ` : '• '
      ;(item.querySelector(':scope > p') ?? item).prepend(sign)
    }
  }
  for (const block of cell.querySelectorAll('ul, ol, li, h1, h2, h3, h4, h5, h6')) {
    const line = document.createElement('div')
    line.append(...block.childNodes)
    block.replaceWith(line)
  }
}

/** Word writes the items of a list as paragraphs that begin with a sign. */
function nameLists(body: HTMLElement): void {
  const lists: Element[] = []
  for (const line of body.querySelectorAll<HTMLElement>('p[style*="mso-list:"]')) {
    const sign = line.querySelector('[style*="mso-list:Ignore" i]')
    const level = Number(/level(\d)/.exec(line.getAttribute('style')!)?.[1])
    if (!sign || !level) continue
    const kind = /^\s*[\da-z]+[.)]/i.test(sign.textContent) ? 'OL' : 'UL'
    if (line.previousElementSibling !== lists[0]) lists.length = 0
    lists.length = Math.min(lists.length, level)
    if (lists.length === level && lists.at(-1)!.tagName !== kind) lists.pop()
    while (lists.length < level) {
      const list = document.createElement(kind)
      // A list goes on below a paragraph.
      const [, start] = /(\d+)[.)]\s*$/.exec(sign.textContent) ?? []
      if (start && lists.length === level - 1) list.setAttribute('start', start)
      const outer = lists.at(-1)
      if (outer) (outer.lastElementChild ?? outer.appendChild(document.createElement('li'))).append(list)
      else line.before(list)
      lists.push(list)
    }
    sign.remove()
    const item = document.createElement('li')
    item.append(line)
    lists.at(-1)!.append(item)
  }
}

/**
 * Writer sets a list within one of another kind beside it, deeper by lists that have no item, and begins the outer one again
 * behind it.
 */
function nestLists(body: HTMLElement): void {
  for (const list of body.querySelectorAll('ul, ol')) {
    if (!list.firstElementChild?.matches('ul, ol')) continue
    const outer = list.previousElementSibling
    const item = outer?.matches('ul, ol') ? outer.lastElementChild : null
    if (outer && item) {
      item.append(...list.children)
      const next = list.nextElementSibling
      const goesOn = next instanceof HTMLOListElement ? next.start > 1 : true
      if (next?.tagName === outer.tagName && goesOn) {
        outer.append(...next.children)
        next.remove()
      }
    } else list.before(...list.children)
    list.remove()
  }
}
