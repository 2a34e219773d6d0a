import { toElement } from './fitToContent'
import { signOf } from './writeTicks'

const boxOf = (item: Element) => item.querySelector<HTMLInputElement>(':scope > input, :scope > p > input')

/** Whether nothing can be read between the beginning of an item and a place in it. */
function isEmptyUpTo(item: Element, node: Node, offset: number): boolean {
  const before = document.createRange()
  before.setStart(item, 0)
  before.setEnd(node, offset)
  return !before.toString().trim()
}

const numberOf = (item: Element): number =>
  (item.parentElement as HTMLOListElement).start + [...item.parentElement!.children].indexOf(item)

/** Copied alone, the third step would be the first, and nobody selects the box of the first task. */
export function keepFirstMarks(copy: Element, { startContainer }: Range): void {
  let first: Node = copy
  while (first.firstChild) first = first.firstChild
  let copied = first.parentElement?.closest('li')
  let item = toElement(startContainer)?.closest('li')
  while (copied && item) {
    const [list, box] = [copied.parentElement, boxOf(item)]
    if (list instanceof HTMLOListElement && list.start !== numberOf(item)) list.start = numberOf(item)
    if (box) (copied.querySelector(':scope > p') ?? copied).prepend(box.cloneNode())
    copied = copied.parentElement!.closest('li')
    item = item.parentElement!.closest('li')
  }
}

/** Who begins at the points below a step copies them without it: it would be an empty one. */
export function leaveFirstStep(copy: Element): void {
  const list = copy.firstElementChild
  const step = list?.matches('ol, ul') ? list.firstElementChild : undefined
  const nodes = [...(step?.childNodes ?? [])]
  const isSeen = (node: Node) =>
    !!node.textContent?.trim() || (node instanceof Element && node.matches('img, :has(img)'))
  const at = nodes.findIndex(isSeen)
  const first = nodes[at]
  if (!list || !(first instanceof Element && first.matches('ol, ul'))) return
  list.before(...nodes.slice(at))
  step!.remove()
  if (list instanceof HTMLOListElement) list.start += 1
  if (!list.firstElementChild) list.remove()
  leaveFirstStep(copy)
}

/**
 * What stands before the items of a list is no text to the browser. It is written into the page while more than the
 * words of one are copied; the mark of the first one, before which nothing is selected, is given back.
 */
export function writeListMarks(range: Range): { first: string; restore: () => void } {
  const root = range.commonAncestorContainer
  const found = root instanceof Element ? [...root.querySelectorAll('li')] : []
  const { startContainer, startOffset } = range
  const items = found.filter((item) => range.intersectsNode(item))
  let first = ''
  const written: Text[] = []
  for (const item of items) {
    const box = boxOf(item)
    const sign = item.parentElement instanceof HTMLOListElement ? `${numberOf(item)}. ` : '- '
    const mark = box ? signOf(box.checked) : sign
    if (!item.contains(startContainer)) {
      const place = item.querySelector(':scope > p:first-child') ?? item
      const text = document.createTextNode(box ? mark.trim() : mark) // A blank follows the box.
      place.prepend(text)
      written.push(text)
    } else if (isEmptyUpTo(item, startContainer, startOffset)) first += mark
  }
  return {
    first,
    restore: () => {
      for (const text of written) text.remove()
    },
  }
}
