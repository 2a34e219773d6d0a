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

const URL_REFERENCE = /url\(\s*(["']?)#([^"')]+)\1\s*\)/g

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

/** A drawing may point to its own parts only; anything else would be fetched. */
export function rehypeClosedSvg() {
  return (tree: Root) =>
    visitSvg(tree, (svg) =>
      visitProperties(svg, (properties, name, value) => {
        const isReference = /^(?:x?link)?:?href$/i.test(name)
        const outside = value.replace(URL_REFERENCE, '')
        if (isReference ? !value.startsWith('#') : /url\s*\(|image\s*\(|image-set|\\/i.test(outside))
          delete properties[name]
      }),
    )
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
