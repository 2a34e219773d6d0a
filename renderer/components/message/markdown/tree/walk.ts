import type { Element, Nodes as HtmlNode, Root as HtmlRoot } from 'hast'

// Plain on purpose: these go through the end of an answer with every step in which it appears, and the usual helper
// takes longer for that than everything that is done with the nodes.

/** Sees the elements in a piece of HTML, and the piece itself when it is one, from the outside in. */
export function forEachElement(node: HtmlRoot | Element, see: (element: Element) => void): void {
  if (node.type === 'element') see(node)
  for (const child of node.children) if (child.type === 'element') forEachElement(child, see)
}

/** The words in an element, whatever stands around them. */
export const textOf = (node: HtmlNode): string =>
  node.type === 'text' ? node.value : 'children' in node ? node.children.map(textOf).join('') : ''

/** The first element of that name among its children. */
export const findChild = ({ children }: Element, tagName: string): Element | undefined =>
  children.find((child): child is Element => child.type === 'element' && child.tagName === tagName)
