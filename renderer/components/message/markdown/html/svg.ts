import { costOfPart, countDrawn } from '@shared/utils/heavyDrawings'
import type { Element, Root } from 'hast'

import { forEachElement } from '../tree/walk'

type Properties = Element['properties']

function visitSvg(tree: Root, change: (svg: Element) => void): void {
  forEachElement(tree, (element) => {
    if (element.tagName === 'svg') change(element)
  })
}

function visitProperties(
  svg: Element,
  change: (properties: Properties, name: string, value: string) => void,
): void {
  forEachElement(svg, ({ properties }) => {
    for (const [name, value] of Object.entries(properties)) {
      if (typeof value === 'string') change(properties, name, value)
    }
  })
}

/** Names hold neither blanks nor brackets; with them, one that never ends would hold up the page for seconds. */
const URL_REFERENCE = /url\(\s*(["']?)#([^"'()\s]+)\1\s*\)/g

/** The sanitizer renames ids; this has the references in the same drawing follow. */
export function rehypePrefixSvgReferences(prefix = 'user-content-') {
  return (tree: Root) => {
    if (!prefix) return
    visitSvg(tree, (svg) => {
      const ids = new Map<string, string>()
      forEachElement(svg, ({ properties: { id } }) => {
        if (typeof id === 'string' && id.startsWith(prefix)) ids.set(id.slice(prefix.length), id)
      })
      if (ids.size === 0) return
      visitProperties(svg, (properties, name, value) => {
        properties[name] = rewriteSvgReference(value, ids)
      })
    })
  }
}

export function rewriteSvgReference(value: string, ids: ReadonlyMap<string, string>): string {
  const rewritten = value.replace(URL_REFERENCE, (whole, quote: string, name: string) => {
    const id = ids.get(name)
    return id ? `url(${quote}#${id}${quote})` : whole
  })
  const id = rewritten.startsWith('#') && ids.get(rewritten.slice(1))
  return id ? `#${id}` : rewritten
}

const isReference = (name: string) => /^(?:x?link)?:?href$/i.test(name)
const targetsOf = (name: string, value: string): string[] =>
  isReference(name)
    ? [value.startsWith('#') ? value.slice(1) : '']
    : Array.from(value.matchAll(URL_REFERENCE), ([, , target]) => target!)

/** Beyond so many parts a drawing would hold up the page, each time that it is opened. */
const MOST_PARTS = 20_000

/**
 * Lets drawings point to their own parts only: anything else would be fetched, or taken from another drawing whose parts
 * have the same names. `name` is that of the text; `count` tells how many drawings it has so far, and so does the answer.
 */
export function closeDrawings(tree: Root, name: string, count: number): number {
  forEachDrawing(tree, (svg) => {
    count += 1
    const parts = ownParts(svg, `--${name.replaceAll(/[^\w-]/g, '_')}-${count}`)
    visitProperties(svg, (properties, property, value) => {
      const outside = value.replace(URL_REFERENCE, '')
      const isClosed = targetsOf(property, value).every((target) => parts.has(target))
      if (!isClosed || /url\s*\(|image\s*\(|image-set|\\/i.test(outside)) delete properties[property]
    })
    if (countDrawn(svg, lookAt(parts)) <= MOST_PARTS) return
    visitProperties(svg, (properties, property, value) => {
      if (targetsOf(property, value).length > 0) delete properties[property]
    })
  })
  return count
}

/** Gives the parts of a drawing names that no other has, and answers them by these. */
function ownParts(svg: Element, ending: string): Map<string, Element> {
  const parts = new Map<string, Element>()
  const names = new Map<string, string>()
  forEachElement(svg, (element) => {
    const { id } = element.properties
    if (typeof id !== 'string' || names.has(id)) return
    element.properties.id = id + ending
    names.set(id, id + ending)
    parts.set(id + ending, element)
  })
  visitProperties(svg, (properties, property, value) => {
    if (property !== 'id') properties[property] = rewriteSvgReference(value, names)
  })
  return parts
}

/** Drawings, without those that are parts of others. */
function forEachDrawing(node: Root | Element, see: (svg: Element) => void): void {
  for (const child of node.children) {
    if (child.type !== 'element') continue
    if (child.tagName === 'svg') see(child)
    else forEachDrawing(child, see)
  }
}

/** What an element shows, and what that costs. */
const lookAt = (parts: ReadonlyMap<string, Element>) => (element: Element) => {
  const targets = Object.entries(element.properties).flatMap(([name, value]) =>
    typeof value === 'string' ? targetsOf(name, value) : [],
  )
  const inner = element.children.filter((child): child is Element => child.type === 'element')
  return {
    cost: costOfPart(element.tagName),
    shown: [...targets.flatMap((target) => parts.get(target) ?? []), ...inner],
  }
}

const isPlainNumber = (value: string) => /^\d+(?:\.\d+)?$/.test(value)
const isSafeSvgDimension = (value: string) =>
  /^\d{1,5}(?:\.\d+)?(?:px|em|ex|rem|pt|pc|cm|mm|in|%)?$/.test(value)
const toCssMaxWidth = (value: string) =>
  !isSafeSvgDimension(value) || value.endsWith('%') ? undefined : isPlainNumber(value) ? `${value}px` : value

/** Lets drawings shrink with the column they stand in. */
export function rehypeScalableSvg() {
  return (tree: Root) =>
    visitSvg(tree, ({ properties }) => {
      const [width, height] = [properties.width, properties.height].map((value) => String(value ?? '').trim())
      if (width && !isSafeSvgDimension(width)) delete properties.width
      if (height && !isSafeSvgDimension(height)) delete properties.height

      const maxWidth = width && toCssMaxWidth(width)
      if (maxWidth) {
        const style = String(properties.style ?? '')
          .trim()
          .replace(/;$/, '')
        properties.style = `${style && `${style}; `}max-width: ${maxWidth}`
      }
      if (properties.viewBox !== undefined || !width || !height) return
      if (isPlainNumber(width) && isPlainNumber(height)) {
        properties.viewBox = `0 0 ${width} ${height}`
        properties.width = '100%'
        delete properties.height
      } else properties['data-needs-measurement'] = 'true'
    })
}
