import { defaultRangeExtractor, type Range, useVirtualizer } from '@tanstack/react-virtual'
import { type RefObject, useEffect, useMemo } from 'react'

import { useSelectedLines } from './useSelectedLines'
import { VirtualizedRow, type VirtualizedRowProps } from './VirtualizedRow'

/** Lines drawn, and coloured, beyond those in sight. */
const MARGIN = 20

interface LinesInSightProps {
  /** The element that scrolls. */
  viewer: RefObject<HTMLElement | null>
  rawLines: readonly string[]
  lineHeight: number
  wrapped: boolean
  rowAt: (index: number) => VirtualizedRowProps
  /** Hears how far down the reader has come. */
  onSight: (lastLine: number) => void
}

export function LinesInSight({ viewer, rawLines, lineHeight, wrapped, rowAt, onSight }: LinesInSightProps) {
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

  // The lines out of sight are not there to make room for themselves.
  const longest = useMemo(() => rawLines.reduce((most, { length }) => Math.max(most, length), 0), [rawLines])
  const minWidth = wrapped ? undefined : `calc(${longest}ch + 4em)`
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
