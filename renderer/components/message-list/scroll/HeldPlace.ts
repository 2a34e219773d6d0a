import type { ReadingPlace } from './ListViewport'

/**
 * The line that the reader has before them, so that it can be put back when the browser doesn't hold it. The view that
 * held it may be gone by then: what follows it serves as well.
 */
export class HeldPlace {
  private constructor(
    private readonly scroller: HTMLElement,
    private readonly elements: readonly { element: Element; top: number }[],
  ) {}

  /** What stands at the upper edge of the view. */
  static atTop(content: HTMLElement, scroller: HTMLElement): HeldPlace {
    const edge = scroller.getBoundingClientRect().top
    const isSeen = (element: Element) => element.getBoundingClientRect().bottom > edge + 1
    let element: Element | undefined
    let next = [...content.children].find((row) => keyOf(row) !== undefined && isSeen(row))
    for (let depth = 0; next && depth < MAX_DEPTH; depth++) {
      element = next
      if (element.getBoundingClientRect().top >= edge) break
      next = [...element.children].find(isSeen)
    }
    return HeldPlace.at(element ?? content, content, scroller)
  }

  static at(element: Element, content: HTMLElement, scroller: HTMLElement): HeldPlace {
    const edge = scroller.getBoundingClientRect().top
    const topOf = (other: Element) => other.getBoundingClientRect().top - edge
    const elements: { element: Element; top: number }[] = []
    const add = (other: Element | null) => other && elements.push({ element: other, top: topOf(other) })
    add(element)
    let row = element
    for (; row !== content && row.parentElement && row.parentElement !== content; row = row.parentElement)
      add(row.nextElementSibling)
    add(row.nextElementSibling)
    return new HeldPlace(scroller, elements)
  }

  /** For the next time that the list is shown. */
  get place(): ReadingPlace | undefined {
    const { held } = this
    const path: number[] = []
    let element = held?.element
    for (; element && keyOf(element) === undefined; element = element.parentElement ?? undefined)
      path.unshift([...(element.parentElement?.children ?? [])].indexOf(element))
    return held && element && { key: keyOf(element)!, path, top: held.top }
  }

  /** The element of a place, or as much of the way to it as there is. */
  static find(row: Element, { path }: ReadingPlace): Element {
    let element = row
    for (const index of path) {
      const next = element.children[index]
      if (!next) break
      element = next
    }
    return element
  }

  private get held() {
    return this.elements.find(({ element }) => element.isConnected)
  }

  /** By how much it has moved on the screen. */
  getDrift(): number {
    const { held } = this
    if (!held) return 0
    return held.element.getBoundingClientRect().top - this.scroller.getBoundingClientRect().top - held.top
  }
}

const MAX_DEPTH = 12

const keyOf = (row: Element): string | undefined => (row as HTMLElement).dataset?.['messageKey']
