interface PaintingSkeletonProps {
  columns: number
  rows: number
}

const BLINK_MS = 1600
/** Cells of one group blink together: each by itself would be a layer, and hundreds of those hold up the whole window. */
const GROUPS = 8

/** Where a picture is being made: cells that blink, now these, now those. */
export function PaintingSkeleton({ columns, rows }: PaintingSkeletonProps) {
  const cells = Array.from({ length: columns * rows }, (_, index) => index)
  return (
    <div aria-hidden className="relative size-full">
      {Array.from({ length: GROUPS }, (_, group) => (
        <div
          // The groups never change their places, nor do the cells.
          // oxlint-disable-next-line react/no-array-index-key
          key={group}
          className="absolute inset-0 grid gap-[3px] motion-safe:animate-pulse"
          style={{
            gridTemplateColumns: `repeat(${columns}, 1fr)`,
            gridTemplateRows: `repeat(${rows}, 1fr)`,
            animationDelay: `-${(group * BLINK_MS) / GROUPS}ms`,
            animationDuration: `${BLINK_MS}ms`,
            animationTimingFunction: 'steps(8)',
          }}
        >
          {cells
            .filter((index) => Math.floor((((index * 7919) % BLINK_MS) * GROUPS) / BLINK_MS) === group)
            .map((index) => (
              <span
                key={index}
                data-ui="paintings.painting-skeleton-surface.painting-skeleton-grid-cell part:painting-skeleton-grid-cell"
                data-slot="painting-skeleton-grid-cell"
                data-phase="loading"
                className="rounded-[2px] bg-foreground/25"
                style={{ gridArea: `${Math.floor(index / columns) + 1} / ${(index % columns) + 1}` }}
              />
            ))}
        </div>
      ))}
    </div>
  )
}
