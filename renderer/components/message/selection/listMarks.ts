import { signOf } from './writeTicks'

const boxOf = (item: Element) => item.querySelector<HTMLInputElement>(':scope > input, :scope > p > input')

/** Whether nothing can be read between the beginning of an item and a place in it. */
function isEmptyUpTo(item: Element, node: Node, offset: number): boolean {
  const before = document.createRange()
  before.setStart(item, 0)
  before.setEnd(node, offset)
  return !before.toString().trim()
}

/** Nobody selects the box of the first task, but the words behind it. */
export function withFirstBox(range: Range): Range {
  const { startContainer, startOffset, endContainer } = range
  const start = startContainer instanceof Element ? startContainer : startContainer.parentElement
  const item = start?.closest('li')
  const box = item && boxOf(item)
  if (!box || item.contains(endContainer) || !isEmptyUpTo(item, startContainer, startOffset)) return range
  const whole = range.cloneRange()
  whole.setStartBefore(box)
  return whole
}

const lettersOf = (text: string) => text.replaceAll(/\s/g, '')

const numberOf = (item: Element): number =>
  (item.parentElement as HTMLOListElement).start + [...item.parentElement!.children].indexOf(item)

/** Copied alone, the third step would be the first. `inner` is the element around all that was copied. */
export function keepNumbers(copy: Element, { startContainer }: Range, inner: Element | null): void {
  const begun: Element[] = []
  for (let node: Node | null = startContainer; node && node !== inner; node = node.parentNode) {
    if (node instanceof HTMLLIElement && node.parentNode instanceof HTMLOListElement) begun.unshift(node)
  }
  const lists = copy.querySelectorAll('ol')
  for (const [at, item] of begun.entries()) {
    const [list, number] = [lists[at], numberOf(item)]
    if (list && list.start !== number) list.start = number
  }
}

/**
 * What stands before the items of a list is no text to the browser. It is written into the page while more than the
 * words of one are copied; the mark of the first one, before which nothing is selected, is given back.
 */
export function writeListMarks(range: Range): { first: string; restore: () => void } {
  const root = range.commonAncestorContainer
  const found = root instanceof Element ? [...root.querySelectorAll('li')] : []
  const { startContainer, startOffset, endContainer, endOffset } = range
  const items = found.filter(
    (item) =>
      range.intersectsNode(item) &&
      !(item.contains(endContainer) && isEmptyUpTo(item, endContainer, endOffset)) &&
      (!item.contains(startContainer) || isEmptyUpTo(item, startContainer, startOffset)),
  )
  // The range may reach over buttons that nobody can select.
  const isAlone =
    items.length === 1 && lettersOf(getSelection()!.toString()) === lettersOf(items[0]!.textContent)
  let first = ''
  const written: Text[] = []
  for (const item of isAlone ? [] : items) {
    const box = boxOf(item)
    const sign = item.parentElement instanceof HTMLOListElement ? `${numberOf(item)}. ` : '- '
    const mark = box ? signOf(box.checked) : sign
    if (!item.contains(startContainer)) {
      const place = item.querySelector(':scope > p:first-child') ?? item
      // The browser would count the mark in place of the last words.
      if (place === endContainer) continue
      const text = document.createTextNode(box ? mark.trim() : mark) // A blank follows the box.
      place.prepend(text)
      written.push(text)
    } else first += mark
  }
  return {
    first,
    restore: () => {
      for (const text of written) text.remove()
    },
  }
}
