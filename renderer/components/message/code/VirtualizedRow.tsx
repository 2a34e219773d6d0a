import { memo, type Ref, type RefObject } from 'react'

import { withDirectionMarks } from './directionMarks'
import type { TokenLine } from './highlight/types'
import { tokenClass } from './tokenClass'

interface VirtualizedRowProps {
  rawLine: string
  /** Absent until the line has its colours. */
  tokenLine?: TokenLine
  /** Colours are on their way; until then the line is pale. */
  highlightEnabled: boolean
  showLineNumbers: boolean
  /** Counts from 0. */
  index: number
  /** Pixels from the top, where the lines out of sight are left out. */
  top?: number
  ref?: Ref<HTMLDivElement>
}

/** What draws the lines of a text. */
export interface LinesProps {
  /** The element that holds the text, and scrolls where the text has a place of its own. */
  viewer: RefObject<HTMLElement | null>
  rawLines: readonly string[]
  lineHeight: number
  wrapped: boolean
  rowAt: (index: number) => VirtualizedRowProps
  /** Hears how far down the reader has come. */
  onSight: (lastLine: number) => void
}

/** Lines that are not drawn make no room for themselves. */
export const widthOfLongest = (rawLines: readonly string[]): string =>
  `calc(${rawLines.reduce((most, { length }) => Math.max(most, length), 0)}ch + 4em)`

/** One line of code. By its attribute and classes a selection finds its way back to the text. */
export const VirtualizedRow = memo(function VirtualizedRow({
  rawLine,
  tokenLine,
  highlightEnabled,
  showLineNumbers,
  index,
  top,
  ref,
}: VirtualizedRowProps) {
  const tokens = tokenLine && isBeginningOf(rawLine, tokenLine) ? tokenLine : []
  const coloured = tokens.reduce((length, { content }) => length + content.length, 0)
  const rest = rawLine.slice(coloured)
  return (
    <div ref={ref} className="line" data-index={index} data-ui="ui.code-viewer" style={{ top }}>
      {showLineNumbers && <span className="line-number">{index + 1}</span>}
      <span className="line-content">
        {tokens.map((token, position) => (
          <span key={position} className={tokenClass(token)}>
            {withDirectionMarks(token.content)}
          </span>
        ))}
        {rest && (
          <span className={highlightEnabled ? 'uncoloured' : undefined}>{withDirectionMarks(rest)}</span>
        )}
        {/* Without it, a selection that is copied would lose the empty lines. */}
        {!rawLine && <br />}
      </span>
    </div>
  )
})

/** Colours of another text, which are about to be replaced, must not change what is read. */
function isBeginningOf(rawLine: string, tokens: TokenLine): boolean {
  let position = 0
  return tokens.every(({ content }) => {
    const isSame = rawLine.startsWith(content, position)
    position += content.length
    return isSame
  })
}
