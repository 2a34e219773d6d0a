import { type ComponentProps, type ReactElement, type ReactNode, useSyncExternalStore } from 'react'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'

import { cn } from '../classes'

/** An `svg` for each theme that takes the place and the size it is given. */
export type DrawInSheet = (theme: 'light' | 'dark', place: ComponentProps<'svg'>) => ReactNode

interface SheetOptions {
  width: number
  height: number
  loadDrawings: () => Promise<Readonly<Record<string, DrawInSheet>>>
}

interface SheetPictureProps extends ComponentProps<'span'> {
  name: string | undefined
  /** Stands there until the sheet is drawn, and where it has no such picture. */
  children: ReactNode
}

/**
 * Draws all small pictures of a kind into one, and gives back what shows one of them. A drawing is a dozen elements, and a
 * long list changes a hundred drawings with each letter of a search; from the sheet each is one element that moves its ground.
 */
export function makeSheetPicture({ width, height, loadDrawings }: SheetOptions) {
  const columns = new Map<string, number>()
  // The picture itself: the browser forgets an address whose picture nobody holds.
  let sheet: HTMLImageElement | undefined
  let drawnFor = 0
  const listeners = new Set<() => void>()

  async function drawSheet() {
    const drawings = Object.entries(await loadDrawings())
    await new Promise((resolve) => requestIdleCallback(resolve))
    const rowOf = (theme: 'light' | 'dark', y: number) => (
      <g style={{ colorScheme: theme }}>
        {drawings.map(([name, draw], column) => (
          <g key={name}>{draw(theme, { x: column * width, y, width, height })}</g>
        ))}
      </g>
    )
    const next = await rasterize(
      <svg xmlns={SVG} width={drawings.length * width} height={2 * height} fontFamily={FONTS}>
        {rowOf('light', 0)}
        {rowOf('dark', height)}
      </svg>,
    )
    drawings.forEach(([name], column) => columns.set(name, column))
    if (sheet) URL.revokeObjectURL(sheet.src)
    sheet = next
    for (const listener of listeners) listener()
  }

  /** Draws the sheet, so that it is there when the first picture is wanted. */
  const prepare = () => {
    if (drawnFor !== devicePixelRatio) void drawSheet()
    drawnFor = devicePixelRatio
  }
  const subscribe = (listener: () => void) => {
    listeners.add(listener)
    prepare()
    return () => void listeners.delete(listener)
  }

  const SheetPicture = ({ name, children, className, style, ...rest }: SheetPictureProps) => {
    const address = useSyncExternalStore(subscribe, () => sheet?.src)
    const column = name === undefined ? undefined : columns.get(name)
    if (address === undefined || column === undefined) return children
    return (
      <span
        {...rest}
        className={cn('shrink-0 bg-no-repeat bg-origin-border dark:[background-position-y:100%]', className)}
        style={{
          width,
          height,
          backgroundImage: `url("${address}")`,
          backgroundSize: `${columns.size * width}px ${2 * height}px`,
          backgroundPositionX: -column * width,
          ...style,
        }}
      />
    )
  }
  return Object.assign(SheetPicture, { prepare })
}

const SVG = 'http://www.w3.org/2000/svg'
/** Fonts that the page has loaded are unknown inside of a picture. */
const FONTS = 'Inter, system-ui, sans-serif'

/** As sharp as this screen shows it: drawings would be drawn anew in each place. */
async function rasterize(drawing: ReactElement): Promise<HTMLImageElement> {
  const box = document.createElement('div')
  const root = createRoot(box)
  flushSync(() => root.render(drawing))
  const text = new XMLSerializer().serializeToString(box.firstChild!)
  root.unmount()

  const vector = await load(new Blob([text], { type: 'image/svg+xml' }))
  URL.revokeObjectURL(vector.src)
  const canvas = new OffscreenCanvas(vector.width * devicePixelRatio, vector.height * devicePixelRatio)
  canvas.getContext('2d')!.drawImage(vector, 0, 0, canvas.width, canvas.height)
  return load(await canvas.convertToBlob())
}

async function load(content: Blob): Promise<HTMLImageElement> {
  const picture = new Image()
  picture.src = URL.createObjectURL(content)
  await picture.decode()
  return picture
}
