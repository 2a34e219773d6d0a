import { clamp } from '@shared/utils/clamp'

interface Point {
  x: number
  y: number
}
interface Size {
  width: number
  height: number
}
type Area = Point & Size

/** Where the toolbar stands as seen from its point. */
type Orientation =
  | `${'top' | 'bottom'}${'Left' | 'Middle' | 'Right'}`
  | 'middleLeft'
  | 'middleRight'
  | 'center'

/** A line of text in most programs: the toolbar leaves what was selected to be seen. */
const LINE = 18
/** Keeps a toolbar that had no room from covering the text. */
const ASIDE = 32
const MARGIN = 6

/** Below the end of the selection, or above it when the person has selected upwards. */
export function anchorOf({ from, to }: { from: Point; to: Point }): {
  point: Point
  orientation: Orientation
} {
  const isUpwards = from.y - to.y >= LINE / 2
  return isUpwards
    ? { point: { x: to.x, y: to.y - LINE }, orientation: 'topMiddle' }
    : { point: { x: to.x, y: to.y + LINE }, orientation: 'bottomMiddle' }
}

export function calculateToolbarPosition(
  point: Point,
  orientation: Orientation,
  { width, height }: Size,
  area: Area,
): Point {
  const isLeft = orientation.endsWith('Left')
  const isRight = orientation.endsWith('Right')
  const isTop = orientation.startsWith('top')
  const isBottom = orientation.startsWith('bottom')
  const x = point.x - (isLeft ? width : isRight ? 0 : width / 2)
  const y = point.y - (isTop ? height : isBottom ? 0 : height / 2)
  const lowest = area.y + area.height - height
  const aside = y < area.y ? ASIDE : y > lowest ? -ASIDE : 0
  return {
    x: Math.round(clamp(x, area.x, area.x + area.width - width)),
    y: Math.round(clamp(y, area.y, lowest)) + aside,
  }
}

/** Puts the window for an action where the toolbar stands, wholly inside the area. */
export function placeAtToolbar(toolbar: Area, wish: Size, area: Area): Area {
  const width = Math.min(wish.width, area.width - 2 * MARGIN)
  const height = Math.min(wish.height, area.height - 2 * MARGIN)
  const x = Math.round(toolbar.x + (toolbar.width - width) / 2)
  return {
    x: clamp(x, area.x + MARGIN, area.x + area.width - width - MARGIN),
    y: clamp(toolbar.y, area.y + MARGIN, area.y + area.height - height - MARGIN),
    width,
    height,
  }
}

export const placeInMiddle = ({ width, height }: Size, area: Area): Area => ({
  x: Math.round(area.x + (area.width - width) / 2),
  y: Math.round(area.y + (area.height - height) / 2),
  width,
  height,
})
