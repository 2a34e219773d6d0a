import { type Palette, readColor, readFill, readPalette, toCssBackground } from './colors'
import { drawGeometry, type Outline } from './geometry'
import type { Part, PresentationFile } from './PresentationFile'
import { drawText } from './text'
import { attribute, box, dress, find, findAll, firstOf, isTrue, numberOf, toPixels } from './xml'

interface SlideContext {
  file: PresentationFile
  palette: Palette
  fonts: ReadonlyMap<string, string>
  layout: Element | undefined
  master: Element | undefined
  /** What the whole presentation says of text. */
  defaults: Element | undefined
  /** The part that a shape stands in; its pictures are found there. */
  part: Part
}

/** Where the shapes of a group stand, seen from the slide. */
interface Space {
  left: number
  top: number
  scaleX: number
  scaleY: number
}
const SLIDE: Space = { left: 0, top: 0, scaleX: 1, scaleY: 1 }

/** Text, pictures, tables and plain shapes, with what they have from their layout, master and theme. */
export async function drawSlide(file: PresentationFile, path: string): Promise<HTMLElement[]> {
  const slide = await file.getPart(path)
  const layout = await getRelated(file, slide, 'slidelayout')
  const master = layout && (await getRelated(file, layout, 'slidemaster'))
  const theme = master && (await getRelated(file, master, 'theme'))
  const { root: presentation } = await file.getPart('ppt/presentation.xml')
  const context: SlideContext = {
    file,
    palette: readPalette(theme?.root, master?.root),
    fonts: readFonts(theme?.root),
    layout: layout?.root,
    master: master?.root,
    defaults: find(presentation, 'defaultTextStyle'),
    part: slide,
  }
  const drawn = await drawBackground([slide, layout, master], context)
  const showsMaster = (part: Part | undefined) => attribute(part?.root, 'showMasterSp') !== '0'
  const below = [
    showsMaster(slide) && showsMaster(layout) ? master : undefined,
    showsMaster(slide) ? layout : undefined,
  ]
  for (const part of below) {
    if (part) drawn.push(...(await drawShapes(treeOf(part), { ...context, part }, SLIDE, true)))
  }
  drawn.push(...(await drawShapes(treeOf(slide), context, SLIDE)))
  return drawn
}

async function getRelated(file: PresentationFile, part: Part, kind: string): Promise<Part | undefined> {
  const path = part.targetOfKind(kind)
  return path === undefined ? undefined : file.getPart(path)
}

const treeOf = ({ root }: Part) => find(root, 'cSld', 'spTree')

function readFonts(theme: Element | undefined): ReadonlyMap<string, string> {
  const scheme = find(theme, 'themeElements', 'fontScheme')
  const nameOf = (kind: string) => attribute(find(scheme, kind, 'latin'), 'typeface') ?? ''
  return new Map([
    ['+mj-lt', nameOf('majorFont')],
    ['+mn-lt', nameOf('minorFont')],
  ])
}

async function drawBackground(
  parts: readonly (Part | undefined)[],
  context: SlideContext,
): Promise<HTMLElement[]> {
  const part = parts.find((candidate) => find(candidate?.root, 'cSld', 'bg'))
  const background = find(part?.root, 'cSld', 'bg')
  const properties = find(background, 'bgPr')
  const ground = box({ position: 'absolute', inset: '0' })
  const picture =
    part &&
    find(properties, 'blipFill') &&
    (await loadPicture(find(properties, 'blipFill'), context.file, part))
  const fill = readFill(properties, context.palette) ?? readColor(find(background, 'bgRef'), context.palette)
  if (picture) ground.append(dress(picture, { width: '100%', height: '100%', objectFit: 'cover' }))
  else if (fill) ground.style.background = toCssBackground(fill)
  return [ground]
}

// ---- shapes ---------------------------------------------------------------------------------------------------

async function drawShapes(
  tree: Element | undefined,
  context: SlideContext,
  space: Space,
  /** Those of a layout are only models for the ones on slides. */
  isWithoutPlaceholders = false,
): Promise<HTMLElement[]> {
  const drawn: HTMLElement[] = []
  for (const shape of tree?.children ?? []) {
    const draw = SHAPES[shape.localName]
    if (!draw || (isWithoutPlaceholders && placeholderOf(shape))) continue
    if (isTrue(attribute(nonVisualOf(shape), 'hidden'))) continue
    const element = await draw(shape, context, space)
    if (element) drawn.push(element)
  }
  return drawn
}

type Draw = (
  shape: Element,
  context: SlideContext,
  space: Space,
) => HTMLElement | undefined | Promise<HTMLElement | undefined>

const nonVisualOf = (shape: Element) =>
  find(
    [...shape.children].find(({ localName }) => localName.startsWith('nv')),
    'cNvPr',
  )
const placeholderOf = (shape: Element): Element | undefined =>
  find(
    [...shape.children].find(({ localName }) => localName.startsWith('nv')),
    'nvPr',
    'ph',
  )

/** The same placeholder in the layout and the master, which say whatever the slide leaves out. */
function findModels(shape: Element, { layout, master }: SlideContext): Element[] {
  const placeholder = placeholderOf(shape)
  if (!placeholder) return []
  const kindOf = (from: Element | undefined) =>
    KINDS[attribute(from, 'type') ?? 'obj'] ?? attribute(from, 'type')
  const [kind, index] = [kindOf(placeholder), attribute(placeholder, 'idx')]
  const inLayout = shapesOf(layout).find((model) => {
    const own = placeholderOf(model)
    return own && (index === undefined ? kindOf(own) === kind : attribute(own, 'idx') === index)
  })
  const inMaster = shapesOf(master).find((model) => {
    const own = placeholderOf(model)
    return own && kindOf(own) === kindOf(inLayout ? placeholderOf(inLayout) : placeholder)
  })
  return [inLayout, inMaster].filter((model) => model !== undefined)
}

const shapesOf = (root: Element | undefined) => [...(find(root, 'cSld', 'spTree')?.children ?? [])]

const KINDS: Readonly<Record<string, string>> = { ctrTitle: 'title', subTitle: 'body', obj: 'body' }

interface Place {
  left: number
  top: number
  width: number
  height: number
}

function placeOf(transform: Element | undefined, { left, top, scaleX, scaleY }: Space): Place | undefined {
  const [offset, extent] = [find(transform, 'off'), find(transform, 'ext')]
  if (!offset || !extent) return undefined
  const read = (from: Element, name: string) => toPixels(numberOf(from, name) ?? 0)
  return {
    left: left + read(offset, 'x') * scaleX,
    top: top + read(offset, 'y') * scaleY,
    width: read(extent, 'cx') * scaleX,
    height: read(extent, 'cy') * scaleY,
  }
}

function turn(transform: Element | undefined): string {
  const angle = (numberOf(transform, 'rot') ?? 0) / 60_000
  return angle ? `rotate(${angle}deg)` : 'none'
}
function mirror(transform: Element | undefined): string {
  const [x, y] = ['flipH', 'flipV'].map((name) => (isTrue(attribute(transform, name)) ? -1 : 1))
  return `scale(${x}, ${y})`
}

function drawShape(shape: Element, context: SlideContext, space: Space): HTMLElement | undefined {
  const { palette, fonts, defaults, master } = context
  const models = findModels(shape, context)
  const all = [shape, ...models]
  const transform = firstOf(all, (from) => find(from, 'spPr', 'xfrm'))
  const place = placeOf(transform, space)
  if (!place) return undefined
  const properties = find(shape, 'spPr')
  const style = find(shape, 'style')
  const reference = (name: string) => {
    const from = find(style, name)
    return numberOf(from, 'idx') === 0 ? undefined : readColor(from, palette)
  }
  const fill = firstOf(all, (from) => readFill(find(from, 'spPr'), palette))
  const geometry = drawGeometry({
    properties,
    ...place,
    fill: fill === undefined ? reference('fillRef') : fill,
    outline: readOutline(
      firstOf(all, (from) => find(from, 'spPr', 'ln')),
      palette,
      reference('lnRef'),
    ),
  })
  if (geometry) geometry.style.transform = mirror(transform)
  const element = box(
    { position: 'absolute', ...place, transform: turn(transform) },
    ...(geometry ? [geometry] : []),
  )

  const body = find(shape, 'txBody')
  if (!body) return element
  const kind = placeholderOf(models.at(-1) ?? shape)
  const styleName = kind ? (TEXT_STYLES[attribute(kind, 'type') ?? ''] ?? 'bodyStyle') : 'otherStyle'
  const styles = [
    ...all.map((from) => find(from, 'txBody', 'lstStyle')),
    find(master, 'txStyles', styleName),
    defaults,
  ].filter((list) => list !== undefined)
  element.append(
    layOutText(body, all, drawText(body, { palette, fonts, styles, color: reference('fontRef') })),
  )
  return element
}

/** The styles of the master for placeholders that are no lists. */
const TEXT_STYLES: Readonly<Record<string, string>> = {
  title: 'titleStyle',
  ctrTitle: 'titleStyle',
  dt: 'otherStyle',
  ftr: 'otherStyle',
  sldNum: 'otherStyle',
}

const ANCHORS: Readonly<Record<string, string>> = { ctr: 'center', b: 'flex-end' }

function layOutText(body: Element, all: readonly Element[], paragraphs: HTMLElement[]): HTMLElement {
  const first = (name: string) => firstOf(all, (from) => attribute(find(from, 'txBody', 'bodyPr'), name))
  const inset = (name: string, usual: number) => `${toPixels(Number(first(name) ?? usual))}px`
  const insets = [inset('tIns', 45_720), inset('rIns', 91_440), inset('bIns', 45_720), inset('lIns', 91_440)]
  const isUpright = first('vert')?.startsWith('vert')
  return box(
    {
      position: 'absolute',
      inset: '0',
      boxSizing: 'border-box',
      padding: insets.join(' '),
      display: 'flex',
      flexDirection: 'column',
      justifyContent: ANCHORS[first('anchor') ?? ''] ?? 'flex-start',
      whiteSpace: attribute(find(body, 'bodyPr'), 'wrap') === 'none' ? 'pre' : 'pre-wrap',
      overflowWrap: 'break-word',
      ...(isUpright && { writingMode: first('vert') === 'vert270' ? 'sideways-lr' : 'vertical-rl' }),
    },
    ...paragraphs,
  )
}

function readOutline(
  line: Element | undefined,
  palette: Palette,
  usual: string | undefined,
): Outline | undefined {
  const color = readFill(line, palette)
  const drawn = color === undefined ? usual : color
  if (!drawn) return undefined
  const hasTip = (name: string) => ![undefined, 'none'].includes(attribute(find(line, name), 'type'))
  return {
    color: typeof drawn === 'string' ? drawn : (drawn.stops[0]?.color ?? 'black'),
    width: toPixels(numberOf(line, 'w') ?? 9525),
    isDashed: ![undefined, 'solid'].includes(attribute(find(line, 'prstDash'), 'val')),
    hasHead: hasTip('headEnd'),
    hasTail: hasTip('tailEnd'),
  }
}

async function drawGroup(
  group: Element,
  context: SlideContext,
  space: Space,
): Promise<HTMLElement | undefined> {
  const transform = find(group, 'grpSpPr', 'xfrm')
  const place = placeOf(transform, space)
  if (!place) return undefined
  const [offset, extent] = [find(transform, 'chOff'), find(transform, 'chExt')]
  const inner = (from: Element | undefined, name: string) => toPixels(numberOf(from, name) ?? 0)
  const scaleX = place.width / (inner(extent, 'cx') || place.width || 1)
  const scaleY = place.height / (inner(extent, 'cy') || place.height || 1)
  const own = { left: -inner(offset, 'x') * scaleX, top: -inner(offset, 'y') * scaleY, scaleX, scaleY }
  const transformation = `${turn(transform) === 'none' ? '' : turn(transform)} ${mirror(transform)}`
  return box(
    { position: 'absolute', ...place, transform: transformation },
    ...(await drawShapes(group, context, own)),
  )
}

// ---- pictures -------------------------------------------------------------------------------------------------

async function loadPicture(
  fill: Element | undefined,
  file: PresentationFile,
  part: Part,
): Promise<HTMLImageElement | undefined> {
  const path = part.targets.get(attribute(find(fill, 'blip'), 'embed') ?? '')
  const address = path && (await file.getPicture(path))
  if (!address) return undefined
  const picture = document.createElement('img')
  picture.src = address
  return picture
}

async function drawPicture(
  shape: Element,
  context: SlideContext,
  space: Space,
): Promise<HTMLElement | undefined> {
  const transform = firstOf([shape, ...findModels(shape, context)], (from) => find(from, 'spPr', 'xfrm'))
  const place = placeOf(transform, space)
  const fill = find(shape, 'blipFill')
  const picture = place && (await loadPicture(fill, context.file, context.part))
  if (!picture) return undefined
  const cut = (side: string) => (numberOf(find(fill, 'srcRect'), side) ?? 0) / 100_000
  const [width, height] = [1 - cut('l') - cut('r'), 1 - cut('t') - cut('b')]
  picture.alt = attribute(nonVisualOf(shape), 'descr') ?? ''
  const isRound = attribute(find(shape, 'spPr', 'prstGeom'), 'prst') === 'ellipse'
  return box(
    {
      position: 'absolute',
      ...place,
      overflow: 'hidden',
      borderRadius: isRound ? '50%' : '0',
      transform: `${turn(transform) === 'none' ? '' : turn(transform)} ${mirror(transform)}`,
    },
    dress(picture, {
      position: 'absolute',
      maxWidth: 'none',
      width: `${100 / width}%`,
      height: `${100 / height}%`,
      left: `${(-100 * cut('l')) / width}%`,
      top: `${(-100 * cut('t')) / height}%`,
    }),
  )
}

// ---- tables ---------------------------------------------------------------------------------------------------

function drawTable(frame: Element, context: SlideContext, space: Space): HTMLElement | undefined {
  const source = find(frame, 'graphic', 'graphicData', 'tbl')
  const place = placeOf(find(frame, 'xfrm'), space)
  if (!source || !place) return undefined
  const { palette, fonts, master, defaults } = context
  const settings = find(source, 'tblPr')
  const hasStyle = Boolean(find(settings, 'tableStyleId')?.textContent)
  const [hasHead, hasBands] = ['firstRow', 'bandRow'].map(
    (name) => hasStyle && isTrue(attribute(settings, name)),
  )
  const accent = `#${palette.get('accent1') ?? '4472c4'}`
  const styles = [find(master, 'txStyles', 'otherStyle'), defaults].filter((list) => list !== undefined)

  const table = dress(document.createElement('table'), {
    position: 'absolute',
    left: place.left,
    top: place.top,
    width: place.width,
    borderCollapse: 'collapse',
    tableLayout: 'fixed',
  })
  const columns = document.createElement('colgroup')
  for (const column of findAll(find(source, 'tblGrid'), 'gridCol')) {
    columns.append(
      dress(document.createElement('col'), { width: toPixels(numberOf(column, 'w') ?? 0) * space.scaleX }),
    )
  }
  table.append(columns)
  findAll(source, 'tr').forEach((row, rowIndex) => {
    const line = dress(document.createElement('tr'), {
      height: toPixels(numberOf(row, 'h') ?? 0) * space.scaleY,
    })
    const isHead = Boolean(hasHead) && rowIndex === 0
    const isBand = Boolean(hasBands) && rowIndex % 2 === (hasHead ? 1 : 0)
    for (const cell of findAll(row, 'tc')) {
      if (isTrue(attribute(cell, 'hMerge')) || isTrue(attribute(cell, 'vMerge'))) continue
      const properties = find(cell, 'tcPr')
      const own = readFill(properties, palette)
      const usual = isHead ? accent : `color-mix(in srgb, ${accent} ${isBand ? 20 : 8}%, white)`
      const borderOf = (side: string) => {
        const border = readOutline(find(properties, side), palette, hasStyle ? 'white' : undefined)
        return border ? `${border.width}px solid ${border.color}` : 'none'
      }
      const body = find(cell, 'txBody')
      const element = dress(
        document.createElement('td'),
        {
          padding: '4.8px 9.6px',
          verticalAlign: { ctr: 'middle', b: 'bottom' }[attribute(properties, 'anchor') ?? ''] ?? 'top',
          background: own ? toCssBackground(own) : hasStyle && own === undefined ? usual : 'none',
          borderTop: borderOf('lnT'),
          borderRight: borderOf('lnR'),
          borderBottom: borderOf('lnB'),
          borderLeft: borderOf('lnL'),
        },
        ...(body
          ? drawText(body, { palette, fonts, styles, isBold: isHead, color: isHead ? 'white' : undefined })
          : []),
      )
      element.colSpan = numberOf(cell, 'gridSpan') ?? 1
      element.rowSpan = numberOf(cell, 'rowSpan') ?? 1
      line.append(element)
    }
    table.append(line)
  })
  return table
}

const SHAPES: Readonly<Record<string, Draw>> = {
  sp: drawShape,
  cxnSp: drawShape,
  grpSp: drawGroup,
  pic: drawPicture,
  graphicFrame: drawTable,
}
