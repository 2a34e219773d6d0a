/** Names without their prefix, one after the other: `find(shape, 'spPr', 'xfrm')`. */
export function find(from: Element | undefined, ...names: string[]): Element | undefined {
  let element = from
  for (const name of names) {
    element = element && [...element.children].find(({ localName }) => localName === name)
  }
  return element
}

export const findAll = (from: Element | undefined, name: string): Element[] =>
  [...(from?.children ?? [])].filter(({ localName }) => localName === name)

/** Also attributes with a prefix, by the name behind it. */
export const attribute = (from: Element | undefined, name: string): string | undefined =>
  [...(from?.attributes ?? [])].find(({ localName }) => localName === name)?.value

export function numberOf(from: Element | undefined, name: string): number | undefined {
  const value = Number.parseFloat(attribute(from, name) ?? '')
  return Number.isFinite(value) ? value : undefined
}

export const isTrue = (value: string | undefined): boolean => value === '1' || value === 'true'

/** What the first element says that says anything: those behind it are only what it inherits from. */
export function firstOf<Value>(
  elements: readonly (Element | undefined)[],
  read: (from: Element) => Value | undefined,
): Value | undefined {
  for (const element of elements) {
    const value = element && read(element)
    if (value !== undefined) return value
  }
  return undefined
}

export function parseXml(text: string): Element {
  const { documentElement } = new DOMParser().parseFromString(text, 'application/xml')
  if (documentElement.querySelector('parsererror')) throw new Error('The presentation is damaged')
  return documentElement
}

/** Lengths are written in parts of which 9525 make a pixel. */
export const toPixels = (length: number): number => length / 9525

type Styles = Partial<Record<keyof CSSStyleDeclaration & string, string | number>>

/** Numbers are pixels. */
export function box(styles: Styles, ...children: (Node | string)[]): HTMLElement {
  return dress(document.createElement('div'), styles, ...children)
}

export function dress<Target extends HTMLElement>(
  element: Target,
  styles: Styles,
  ...children: (Node | string)[]
): Target {
  for (const [name, value] of Object.entries(styles)) {
    // One by one, so that nothing from the document can add another style.
    if (value !== undefined) element.style[name as 'color'] = typeof value === 'number' ? `${value}px` : value
  }
  element.append(...children)
  return element
}
