import { useEffect, useMemo, useRef } from 'react'

import { type LinesProps, VirtualizedRow, widthOfLongest } from './VirtualizedRow'
import { useChunksNearSight } from './useChunksNearSight'
import { useSelectedLines } from './useSelectedLines'
import { useWholeOnDemand } from './useWholeOnDemand'

/** So many lines are drawn or left out together. */
const CHUNK = 100
/** Texts of so few chunks are drawn whole. */
const FEW = 4

/**
 * The lines of a text that scrolls with the page around it. Of a long one, only those near the part in sight are in
 * the page; whoever copies, prints or makes a picture of it gets all of them.
 */
export function LinesNearSight({ viewer, rawLines, lineHeight, wrapped, rowAt, onSight }: LinesProps) {
  const count = Math.ceil(rawLines.length / CHUNK)
  const isLong = count > FEW
  const list = useRef<HTMLDivElement>(null)
  const { near, heights } = useChunksNearSight(list, {
    count,
    isActive: isLong,
    estimate: CHUNK * lineHeight,
  })
  const selected = new Set(useSelectedLines(viewer).map((line) => Math.floor(line / CHUNK)))
  const isWhole = useWholeOnDemand(viewer, isLong) || !isLong
  const isDrawn = (chunk: number) =>
    isWhole ||
    near.has(chunk) ||
    selected.has(chunk) ||
    // One that has just come at the end of a growing text isn't known yet.
    (chunk === count - 1 && near.has(chunk - 1))

  const lastLine = isWhole ? rawLines.length : (Math.max(0, ...near) + 2) * CHUNK
  useEffect(() => onSight(lastLine), [onSight, lastLine])

  const minWidth = useMemo(
    () => (isLong && !wrapped ? widthOfLongest(rawLines) : undefined),
    [rawLines, isLong, wrapped],
  )
  return (
    <div ref={list} className="code-lines" style={{ minWidth }}>
      {Array.from({ length: count }, (_, chunk) => {
        const start = chunk * CHUNK
        const length = Math.min(CHUNK, rawLines.length - start)
        if (!isDrawn(chunk)) {
          const height = (wrapped && heights.get(chunk)) || length * lineHeight
          return <div key={chunk} style={{ height }} />
        }
        return (
          <div key={chunk}>
            {Array.from({ length }, (_row, row) => (
              <VirtualizedRow key={row} {...rowAt(start + row)} />
            ))}
          </div>
        )
      })}
    </div>
  )
}
