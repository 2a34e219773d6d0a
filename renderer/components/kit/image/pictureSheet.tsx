import { type ComponentProps, type ReactElement, type ReactNode, useSyncExternalStore } from 'react'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'

import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('pictureSheet')

let sheets = 0

export type SheetPlace = Record<'x' | 'y' | 'width' | 'height', number>

/** Renders a picture as an `svg` for a theme, at the given position and size. */
export type DrawInSheet = (theme: 'light' | 'dark', place: SheetPlace) => ReactNode

interface SheetOptions {
  /** Size of a picture in pixels. Multiples of four stay whole pixels, and thus sharp, at all common screen scales. */
  width: number
  height: number
  loadDrawings: () => Promise<Readonly<Record<string, DrawInSheet>>>
}

interface SheetPictureProps extends ComponentProps<'span'> {
  name: string | undefined
  /** Fallback until the sheet is drawn, and for pictures that it lacks. */
  children: ReactNode
}

/**
 * Draws all small pictures of a kind into one image (a sprite sheet) and returns the component that shows one of them.
 * An `svg` has a dozen elements, and a long list replaces a hundred with each typed character of a search; from the
 * sheet, a picture is one element.
 */
export function makeSheetPicture({ width, height, loadDrawings }: SheetOptions) {
  const id = `picture-sheet-${sheets++}`
  /**
   * CSS classes with the position of each picture. As inline styles they would cost a search a millisecond per
   * character.
   */
  const rules = new CSSStyleSheet()
  let classes: ReadonlyMap<string, string> | undefined
  // Keeps a reference to the image, since the browser otherwise drops its data from memory.
  let sheet: HTMLImageElement | undefined
  let drawnFor = 0
  let drawing = Promise.resolve()
  let forcedColors: MediaQueryList | undefined
  const listeners = new Set<() => void>()
  const notify = () => {
    for (const listener of listeners) listener()
  }

  async function drawSheet() {
    const drawings = Object.entries(await loadDrawings())
    // With a timeout, because a page that renders nothing is never reported as idle.
    await new Promise((resolve) => requestIdleCallback(resolve, { timeout: 1000 }))
    const rowOf = (theme: 'light' | 'dark', y: number) => (
      <g style={{ colorScheme: theme }}>
        {drawings.map(([name, draw], column) => (
          <g key={name}>{draw(theme, { x: column * width, y, width, height })}</g>
        ))}
      </g>
    )
    const { default: font } =
      await import('@fontsource-variable/inter/files/inter-latin-wght-normal.woff2?inline')
    const next = await rasterize(
      <svg
        xmlns={SVG}
        width={drawings.length * width}
        height={2 * height}
        fontFamily={getComputedStyle(document.body).fontFamily}
      >
        {/* An SVG that is used as an image can't use the fonts of the page. */}
        <style>{`@font-face { font-family: 'Inter Variable'; font-weight: 100 900; src: url(${font}) }`}</style>
        {rowOf('light', 0)}
        {rowOf('dark', height)}
      </svg>,
      drawings.length * Math.round(width * devicePixelRatio),
      2 * Math.round(height * devicePixelRatio),
      font,
    )
    rules.replaceSync(
      // In percent, because the browser aligns percentages with the screen's pixels, but not lengths.
      drawings
        .map(
          (_, column) => `.${id}-${column} {
            width: ${width}px; height: ${height}px;
            background-image: url("${next.src}"); background-size: ${100 * drawings.length}% 200%;
            background-position-x: ${(100 * column) / Math.max(drawings.length - 1, 1)}%
          }`,
        )
        .join('\n'),
    )
    if (!classes) document.adoptedStyleSheets.push(rules)
    classes = new Map(drawings.map(([name], column) => [name, `${id}-${column}`]))
    if (sheet) URL.revokeObjectURL(sheet.src)
    sheet = next
    notify()
  }

  /** Draws the sheet before the first picture is needed, and again when the zoom or the screen changes. */
  const prepare = () => {
    if (drawnFor === devicePixelRatio) return
    drawnFor = devicePixelRatio
    drawing = drawing.then(drawSheet).catch((error: unknown) => logger.error('Could not draw a sheet', error))
    matchMedia(`(resolution: ${drawnFor}dppx)`).addEventListener('change', prepare, { once: true })
    if (forcedColors) return
    forcedColors = matchMedia('(forced-colors: active)')
    forcedColors.addEventListener('change', notify)
  }
  const subscribe = (listener: () => void) => {
    listeners.add(listener)
    prepare()
    return () => void listeners.delete(listener)
  }

  const SheetPicture = ({ name, children, className = '', ...rest }: SheetPictureProps) => {
    // Images ignore the forced colours of a high contrast mode, so the fallback is shown there.
    const drawn = useSyncExternalStore(subscribe, () => (forcedColors?.matches ? undefined : classes))
    const place = name === undefined ? undefined : drawn?.get(name)
    if (place === undefined) return children
    return (
      <span
        {...rest}
        className={`shrink-0 bg-no-repeat bg-origin-border dark:[background-position-y:100%] ${place} ${className}`}
      />
    )
  }
  return Object.assign(SheetPicture, { prepare })
}

const SVG = 'http://www.w3.org/2000/svg'

/** Converts an `svg` to a bitmap at screen resolution; the browser would render an `svg` again wherever it shows. */
async function rasterize(
  drawing: ReactElement,
  width: number,
  height: number,
  font: string,
): Promise<HTMLImageElement> {
  const box = document.createElement('div')
  const root = createRoot(box)
  flushSync(() => root.render(drawing))
  const text = new XMLSerializer().serializeToString(box.firstChild!)
  root.unmount()

  const vector = await load(new Blob([text], { type: 'image/svg+xml' }))
  URL.revokeObjectURL(vector.src)
  // Images don't wait for fonts: the texts in them are missing unless the browser has just loaded the font.
  await new FontFace('Inter Variable', `url(${font})`).load()
  const canvas = new OffscreenCanvas(width, height)
  canvas.getContext('2d')!.drawImage(vector, 0, 0, width, height)
  return load(await canvas.convertToBlob())
}

async function load(content: Blob): Promise<HTMLImageElement> {
  const picture = new Image()
  picture.src = URL.createObjectURL(content)
  await picture.decode()
  return picture
}
