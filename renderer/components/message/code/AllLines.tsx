import { useEffect } from 'react'

import { type LinesProps, VirtualizedRow, widthOfLongest } from './VirtualizedRow'

/** So many lines are laid out together, as soon as they come near sight. */
const CHUNK = 100

/** The lines of a text that scrolls with the page around it. */
export function AllLines({ rawLines, lineHeight, wrapped, rowAt, onSight }: LinesProps) {
  useEffect(() => onSight(rawLines.length), [onSight, rawLines.length])
  return (
    <div className="code-lines">
      {Array.from({ length: Math.ceil(rawLines.length / CHUNK) }, (_, chunk) => {
        const lines = rawLines.slice(chunk * CHUNK, (chunk + 1) * CHUNK)
        // The browser remembers what it has seen, also of a chunk that has grown since.
        const height = `${wrapped ? 'auto ' : ''}${lines.length * lineHeight}px`
        return (
          <div
            key={chunk}
            className="code-chunk"
            style={{ containIntrinsicSize: `auto ${widthOfLongest(lines)} ${height}` }}
          >
            {lines.map((_line, row) => (
              <VirtualizedRow key={row} {...rowAt(chunk * CHUNK + row)} />
            ))}
          </div>
        )
      })}
    </div>
  )
}
