import { createCanvas, encodeCanvas, loadImage } from './loadImage'

const DEFAULT_SCALE = 3
const SVG_TYPE = 'image/svg+xml'

const toMarkup = (svg: SVGElement) => new XMLSerializer().serializeToString(svg)

/** By its `viewBox`; where that says nothing, as large as it is shown. */
function sizeOf(svg: SVGElement): { width: number; height: number } {
  const [, , width, height] = (svg.getAttribute('viewBox') ?? '').split(' ').map(Number)
  const box = svg.getBoundingClientRect()
  return { width: width || svg.clientWidth || box.width, height: height || svg.clientHeight || box.height }
}

export async function svgToCanvas(svg: SVGElement, scale = DEFAULT_SCALE): Promise<HTMLCanvasElement> {
  const { width, height } = sizeOf(svg)
  const { canvas, context } = createCanvas(width * scale, height * scale)
  const source = `data:${SVG_TYPE};charset=utf-8,${encodeURIComponent(toMarkup(svg))}`
  const image = await loadImage(source, 'Failed to load SVG image')
  try {
    context.scale(scale, scale)
    context.drawImage(image, 0, 0, width, height)
  } catch (error) {
    throw new Error(`Failed to draw image on canvas: ${String(error)}`, { cause: error })
  }
  return canvas
}

export const svgToPngBlob = async (svg: SVGElement, scale?: number): Promise<Blob> =>
  encodeCanvas(await svgToCanvas(svg, scale), 'image/png', 'Failed to convert image to png')

export const svgToSvgBlob = (svg: SVGElement): Blob => new Blob([toMarkup(svg)], { type: SVG_TYPE })

/** An address for an `img`. The caller releases object URLs that it gets. */
export async function imageInputToPreviewUrl(
  input: SVGElement | HTMLImageElement | string | Blob,
  { format, scale }: { format?: 'svg' | 'png'; scale?: number } = {},
): Promise<string> {
  if (input instanceof SVGElement) {
    const blob = format === 'svg' ? svgToSvgBlob(input) : await svgToPngBlob(input, scale || DEFAULT_SCALE)
    return URL.createObjectURL(blob)
  }
  if (input instanceof HTMLImageElement) return input.src
  if (typeof input === 'string') return input
  if (input instanceof Blob) return URL.createObjectURL(input)
  throw new Error('Unsupported input type')
}

/** How large the element would be by itself. */
function measureElementSize(element: Element): { width: number; height: number } {
  const copy = element.cloneNode(true) as HTMLElement | SVGElement
  Object.assign(copy.style, { width: '', height: '', position: '', visibility: '' })
  const container = document.createElement('div')
  Object.assign(container.style, {
    position: 'absolute',
    top: '-9999px',
    left: '-9999px',
    visibility: 'hidden',
  })
  container.append(copy)
  document.body.append(container)
  const { width, height } = copy.getBoundingClientRect()
  container.remove()
  return { width, height }
}

/** Has a drawing fill its container up to its own width, in its own proportions. */
export function makeSvgSizeAdaptive(element: Element): Element {
  if (!(element instanceof SVGElement)) return element
  let ownWidth: number | undefined
  if (!element.hasAttribute('viewBox')) {
    const { width, height } = measureElementSize(element)
    if (width > 0 && height > 0) {
      ownWidth = width
      element.setAttribute('viewBox', `0 0 ${width} ${height}`)
    }
  }
  if (!element.style.maxWidth) {
    const maxWidth = ownWidth === undefined ? element.getAttribute('width') : `${ownWidth}px`
    if (maxWidth) element.style.maxWidth = /^[\d.]+$/.test(maxWidth) ? `${maxWidth}px` : maxWidth
  }
  element.setAttribute('width', '100%')
  element.removeAttribute('height')
  element.removeAttribute('preserveAspectRatio')
  return element
}

/** A copy that can be shown and kept outside its page: in its own size, neither moved nor zoomed. */
export function toStandaloneSvg(svg: SVGElement, background?: string): SVGElement {
  const copy = svg.cloneNode(true) as SVGElement
  const [, , width, height] = (svg.getAttribute('viewBox') ?? '').split(/[\s,]+/).map(Number)
  const box = svg.getBoundingClientRect()
  copy.setAttribute('width', String(width || box.width))
  copy.setAttribute('height', String(height || box.height))
  Object.assign(copy.style, { maxWidth: '', transform: '', ...(background && { background }) })
  if (!copy.getAttribute('style')) copy.removeAttribute('style')
  return copy
}
