import type { Gradient, Paint } from './colors'
import { attribute, find, findAll, numberOf } from './xml'

const SVG = 'http://www.w3.org/2000/svg'

function draw(
  name: string,
  attributes: Readonly<Record<string, string | number>>,
  ...children: Element[]
): SVGElement {
  const element = document.createElementNS(SVG, name)
  for (const [key, value] of Object.entries(attributes)) element.setAttribute(key, String(value))
  element.append(...children)
  return element
}

/** Corners of common shapes, in per cent of their box. */
const POLYGONS: Readonly<Record<string, string>> = {
  triangle: '50,0 100,100 0,100',
  rtTriangle: '0,0 100,100 0,100',
  diamond: '50,0 100,50 50,100 0,50',
  parallelogram: '25,0 100,0 75,100 0,100',
  trapezoid: '25,0 75,0 100,100 0,100',
  pentagon: '50,0 100,38 81,100 19,100 0,38',
  hexagon: '25,0 75,0 100,50 75,100 25,100 0,50',
  octagon: '29,0 71,0 100,29 100,71 71,100 29,100 0,71 0,29',
  homePlate: '0,0 75,0 100,50 75,100 0,100',
  chevron: '0,0 75,0 100,50 75,100 0,100 25,50',
  rightArrow: '0,25 60,25 60,0 100,50 60,100 60,75 0,75',
  leftArrow: '100,25 40,25 40,0 0,50 40,100 40,75 100,75',
  upArrow: '25,100 25,40 0,40 50,0 100,40 75,40 75,100',
  downArrow: '25,0 25,60 0,60 50,100 100,60 75,60 75,0',
  plus: '25,0 75,0 75,25 100,25 100,75 75,75 75,100 25,100 25,75 0,75 0,25 25,25',
  star5: '50,0 61,38 100,38 69,59 81,100 50,75 19,100 31,59 0,38 39,38',
}

export interface Outline {
  color: string
  width: number
  isDashed: boolean
  hasHead: boolean
  hasTail: boolean
}

interface ShapeOptions {
  /** That of the shape: `spPr`. */
  properties: Element | undefined
  width: number
  height: number
  fill: Paint | null | undefined
  outline: Outline | undefined
}

/** The drawing behind the text of a shape; nothing for one that can't be seen. */
export function drawGeometry({
  properties,
  width,
  height,
  fill,
  outline,
}: ShapeOptions): SVGElement | undefined {
  if (!fill && !outline) return undefined
  const preset = attribute(find(properties, 'prstGeom'), 'prst') ?? 'rect'
  const defs: SVGElement[] = []
  const stroke = {
    stroke: outline?.color ?? 'none',
    'stroke-width': outline?.width ?? 0,
    'stroke-dasharray': outline?.isDashed ? `${outline.width * 4} ${outline.width * 3}` : 'none',
    'vector-effect': 'non-scaling-stroke',
  }
  const look = { fill: paint(fill, defs), ...stroke }
  const shape = () => {
    if (/^line$|Connector/.test(preset)) {
      return draw('line', { x1: 0, y1: 0, x2: width, y2: height, ...stroke, ...arrows(outline, defs) })
    }
    const custom = find(properties, 'custGeom', 'pathLst')
    if (custom)
      return draw('g', look, ...findAll(custom, 'path').map((path) => drawPath(path, width, height)))
    if (preset === 'ellipse') {
      return draw('ellipse', { cx: width / 2, cy: height / 2, rx: width / 2, ry: height / 2, ...look })
    }
    const corners = POLYGONS[preset]
    if (corners) {
      const transform = `scale(${width / 100} ${height / 100})`
      return draw('polygon', { points: corners, transform, ...look })
    }
    const adjusted = attribute(find(properties, 'prstGeom', 'avLst', 'gd'), 'fmla')?.replace('val ', '')
    const share = Number(adjusted ?? 16_667) / 100_000
    const rx = preset.startsWith('round') ? Math.min(width, height) * share : 0
    return draw('rect', { width, height, rx, ...look })
  }
  const content = shape()
  const svg = draw('svg', { width, height }, draw('defs', {}, ...defs), content)
  svg.style.cssText = 'position: absolute; inset: 0; overflow: visible'
  return svg
}

function paint(fill: Paint | null | undefined, defs: Element[]): string {
  if (!fill) return 'none'
  if (typeof fill === 'string') return fill
  const id = nextId()
  defs.push(drawGradient(id, fill))
  return `url(#${id})`
}

let ids = 0
const nextId = () => `paint-${(ids += 1)}`

function drawGradient(id: string, { stops, angle }: Gradient): SVGElement {
  const transform = `rotate(${angle} 0.5 0.5)`
  return draw(
    'linearGradient',
    { id, gradientTransform: transform },
    ...stops.map(({ color, at }) => draw('stop', { offset: `${at}%`, 'stop-color': color })),
  )
}

function arrows(outline: Outline | undefined, defs: Element[]): Record<string, string> {
  if (!outline?.hasHead && !outline?.hasTail) return {}
  const id = nextId()
  const size = { viewBox: '0 0 10 10', refX: 8, refY: 5, markerWidth: 4, markerHeight: 4 }
  const tip = draw('path', { d: 'M0 0L10 5L0 10z', fill: outline.color })
  defs.push(draw('marker', { id, orient: 'auto-start-reverse', ...size }, tip))
  return {
    ...(outline.hasHead && { 'marker-start': `url(#${id})` }),
    ...(outline.hasTail && { 'marker-end': `url(#${id})` }),
  }
}

const COMMANDS: Readonly<Record<string, string>> = {
  moveTo: 'M',
  lnTo: 'L',
  cubicBezTo: 'C',
  quadBezTo: 'Q',
  close: 'Z',
}

/** A free form. Arcs, which are rare in them, become lines. */
function drawPath(path: Element, width: number, height: number): SVGElement {
  const steps = [...path.children].flatMap((step) => {
    const command = COMMANDS[step.localName]
    const points = findAll(step, 'pt').map(
      (point) => `${numberOf(point, 'x') ?? 0} ${numberOf(point, 'y') ?? 0}`,
    )
    return command ? `${command}${points.join(' ')}` : []
  })
  const [w, h] = [numberOf(path, 'w') || width, numberOf(path, 'h') || height]
  return draw('path', {
    d: steps.join(''),
    transform: `scale(${width / w} ${height / h})`,
    'vector-effect': 'non-scaling-stroke',
  })
}
