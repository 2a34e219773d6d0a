import { defaultRangeExtractor, type Range, useVirtualizer } from '@tanstack/react-virtual'
import { useEffect, useMemo } from 'react'

import { useSelectedLines } from './useSelectedLines'
import { type LinesProps, VirtualizedRow, widthOfLongest } from './VirtualizedRow'

/** Lines drawn, and coloured, beyond those in sight. */
const MARGIN = 20

export function LinesInSight({ viewer, rawLines, lineHeight, wrapped, rowAt, onSight }: LinesProps) {
  const selectedLines = useSelectedLines(viewer)
  // oxlint-disable-next-line react/incompatible-library -- its functions are used here only, never memoised
  const rows = useVirtualizer<HTMLElement, HTMLDivElement>({
    count: rawLines.length,
    getScrollElement: () => viewer.current,
    estimateSize: () => lineHeight,
    overscan: MARGIN,
    rangeExtractor: (range: Range) => withLines(defaultRangeExtractor(range), selectedLines, range.count),
  })
  const items = rows.getVirtualItems()
  const lastLine = (rows.range?.endIndex ?? 0) + MARGIN
  useEffect(() => onSight(lastLine), [onSight, lastLine])

  const minWidth = useMemo(() => (wrapped ? undefined : widthOfLongest(rawLines)), [rawLines, wrapped])
  return (
    <div className="code-lines" style={{ height: rows.getTotalSize(), minWidth }}>
      {items.map(({ index, start }) => (
        <VirtualizedRow
          key={index}
          {...rowAt(index)}
          top={start}
          ref={wrapped ? rows.measureElement : undefined}
        />
      ))}
    </div>
  )
}

const withLines = (range: number[], lines: readonly number[], count: number): number[] =>
  [...new Set([...range, ...lines.filter((line) => line < count)])].toSorted((a, b) => a - b)
