const ACTIVE_ELEMENTS = new Set(
  'script iframe frame frameset object embed applet portal fencedframe'.split(' '),
)
const URL_ATTRIBUTES = new Set(
  'src srcset href poster background data action formaction ping manifest imagesrcset codebase lowsrc'.split(
    ' ',
  ),
)
const SCRIPT_URL = /^(?:javascript|vbscript):|^data:(?:text\/html|application\/xhtml)/
const EXTERNAL_URL = /(?:https?|wss?|ftp|file):|(?:^|,)\/\//
/** What a page brings with it may name others, as every drawing names its standard. */
const BROUGHT_ALONG = /(["']?)data:[^]*?\1\s*\)/gi
const EXTERNAL_CSS = /(?:url|src|image|image-set|@import)\s*\(?\s*["']?\s*(?:(?:https?|wss?|ftp|file):|\/\/)/i

/** Whether a page does more than show what it brings with it: it runs something, goes elsewhere or loads from outside. */
export function htmlArtifactRequiresUserConsent(html: string): boolean {
  if (!html.trim()) return false
  try {
    return [...elementsIn(new DOMParser().parseFromString(html, 'text/html'))].some(isActive)
  } catch {
    return true
  }
}

function* elementsIn(root: ParentNode): Generator<Element> {
  for (const element of root.querySelectorAll('*')) {
    yield element
    if (element instanceof HTMLTemplateElement) yield* elementsIn(element.content)
  }
}

function isActive(element: Element): boolean {
  const name = element.localName.toLowerCase()
  if (ACTIVE_ELEMENTS.has(name)) return true
  if (name === 'meta' && element.getAttribute('http-equiv')?.toLowerCase() === 'refresh') return true
  if (name === 'style' && hasExternalCss(element.textContent)) return true
  return Array.from(element.attributes).some((attribute) => isActiveAttribute(name, attribute))
}

function isActiveAttribute(element: string, { name: written, value: raw }: Attr): boolean {
  const name = written.toLowerCase()
  // eslint-disable-next-line no-control-regex -- browsers read addresses without them
  const value = raw.replaceAll(/[\u0000- ]/g, '').toLowerCase()
  if (name.startsWith('on') || SCRIPT_URL.test(value)) return true
  if (name === 'style') return hasExternalCss(raw)
  // A link leads somewhere only when it is pressed.
  if (name === 'href' && /^(?:a|area)$/.test(element)) return false
  const isUrl = URL_ATTRIBUTES.has(name) || name.endsWith(':href')
  return isUrl && !value.startsWith('data:') && EXTERNAL_URL.test(value)
}

const hasExternalCss = (css: string) =>
  EXTERNAL_CSS.test(decodeCssEscapes(css).replaceAll(BROUGHT_ALONG, ')'))

/** CSS as the browser reads it. */
export const decodeCssEscapes = (css: string): string =>
  css.replaceAll(
    /\\(?:([\da-f]{1,6})(?:\r\n|\s)?|(\r\n|[\n\r\f])|([^]))/gi,
    (_, code, lineBreak, character) => {
      if (lineBreak !== undefined) return ''
      if (code === undefined) return character as string
      const point = parseInt(code as string, 16)
      return point === 0 || point > 0x10_ffff ? '\uFFFD' : String.fromCodePoint(point)
    },
  )
