import { type CSSProperties, useEffect, useRef, useState } from 'react'

import { useLatest } from '@renderer/hooks/useLatest'
import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('PaintingReveal')

const COLUMNS = 24
const FILL_MS = 500
const FADE_MS = 400
const LONGEST_DELAY_MS = 500

interface Cover {
  box: CSSProperties
  rows: number
  colors: string[]
}

interface PaintingRevealProps {
  /** The picture beside it may show now. */
  onCovered: () => void
  onDone: () => void
}

/** The cells take the colours of the picture beside them and fade away, each in its own time. */
export function PaintingReveal(props: PaintingRevealProps) {
  const marker = useRef<HTMLSpanElement>(null)
  const handlers = useLatest(props)
  const [cover, setCover] = useState<Cover>()
  const [phase, setPhase] = useState<'loading' | 'coloring' | 'fading'>('loading')
  useEffect(() => {
    let isOver = false
    const timers: number[] = []
    const later = (work: () => void, delay: number) => timers.push(window.setTimeout(work, delay))
    const run = async () => {
      const picture = marker.current?.parentElement?.querySelector('img')
      // The page was left in the middle of it and is back: the picture is no news any more.
      if (!picture) return handlers.current.onDone()
      await picture.decode()
      const found = matchMedia('(prefers-reduced-motion: reduce)').matches ? undefined : coverOf(picture)
      if (isOver) return
      if (!found) return handlers.current.onDone()
      setCover(found)
      // Once the grey cells are there, so that they are seen to change.
      later(() => setPhase('coloring'), 50)
      later(() => {
        handlers.current.onCovered()
        setPhase('fading')
      }, FILL_MS + 50)
      later(() => handlers.current.onDone(), FILL_MS + FADE_MS + LONGEST_DELAY_MS + 100)
    }
    run().catch((error: unknown) => {
      if (isOver) return
      logger.warn('Failed to prepare painting image reveal', error as Error)
      handlers.current.onDone()
    })
    return () => {
      isOver = true
      timers.forEach(clearTimeout)
    }
  }, [handlers])

  if (!cover) return <span ref={marker} hidden />
  const { box, rows, colors } = cover
  return (
    <div
      aria-hidden
      className="pointer-events-none absolute grid overflow-hidden rounded-xl"
      style={{
        ...box,
        gridTemplateColumns: `repeat(${COLUMNS}, 1fr)`,
        gridTemplateRows: `repeat(${rows}, 1fr)`,
      }}
    >
      {colors.map((color, index) => (
        <span
          // The cells never change their places.
          // oxlint-disable-next-line react/no-array-index-key
          key={index}
          data-slot="painting-skeleton-grid-cell"
          data-phase={phase}
          className={phase === 'loading' ? 'm-[1.5px] rounded-[2px] bg-foreground/25' : 'm-0'}
          style={{
            transition: `opacity ${FADE_MS}ms ${(index * 7919) % LONGEST_DELAY_MS}ms, background-color ${FILL_MS}ms, margin ${FILL_MS}ms`,
            ...(phase !== 'loading' && { backgroundColor: color }),
            ...(phase === 'fading' && { opacity: 0 }),
          }}
        />
      ))}
    </div>
  )
}

/** Where the picture lies, and one colour a cell. */
function coverOf(picture: HTMLImageElement): Cover | undefined {
  const { offsetLeft: left, offsetTop: top, offsetWidth: width, offsetHeight: height } = picture
  if (width === 0 || height === 0) return undefined
  const rows = Math.max(1, Math.round((COLUMNS * height) / width))
  const surface = new OffscreenCanvas(COLUMNS, rows).getContext('2d')
  if (!surface) return undefined
  surface.drawImage(picture, 0, 0, COLUMNS, rows)
  const { data } = surface.getImageData(0, 0, COLUMNS, rows)
  const colors = Array.from(
    { length: COLUMNS * rows },
    (_, cell) => `rgb(${data.slice(4 * cell, 4 * cell + 3).join(', ')})`,
  )
  return { box: { left, top, width, height }, rows, colors }
}
