import { useMemo } from 'react'

interface PaintingSkeletonProps {
  columns: number
  rows: number
}

const BLINK_MS = 1600

/** Where a picture is being made: cells that blink, each in its own time. */
export function PaintingSkeleton({ columns, rows }: PaintingSkeletonProps) {
  const delays = useMemo(
    () => Array.from({ length: columns * rows }, (_, index) => (index * 7919) % BLINK_MS),
    [columns, rows],
  )
  return (
    <div
      aria-hidden
      className="grid size-full gap-[3px]"
      style={{ gridTemplateColumns: `repeat(${columns}, 1fr)`, gridTemplateRows: `repeat(${rows}, 1fr)` }}
    >
      {delays.map((delay, index) => (
        <span
          // The cells never change their places.
          // oxlint-disable-next-line react/no-array-index-key
          key={index}
          data-ui="paintings.painting-skeleton-surface.painting-skeleton-grid-cell part:painting-skeleton-grid-cell"
          data-slot="painting-skeleton-grid-cell"
          data-phase="loading"
          className="rounded-[2px] bg-foreground/25 motion-safe:animate-pulse"
          style={{ animationDelay: `-${delay}ms`, animationDuration: `${BLINK_MS}ms` }}
        />
      ))}
    </div>
  )
}
