import { memo, type Ref } from 'react'

import { withDirectionMarks } from './directionMarks'
import type { TokenLine } from './highlight/types'
import { tokenClass } from './tokenClass'

export interface VirtualizedRowProps {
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
