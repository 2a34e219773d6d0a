import { type ReactNode, useMemo } from 'react'

import { withDirectionMarks, withoutLongBlanks } from '../../code/directionMarks'
import { colorizeLine, type ColouredText, hasEscapes, overwriteLines, readEscapes } from './shellTokens'

interface TerminalOutputProps {
  content: string
  /** It was typed, not answered. */
  commandMode?: boolean
  maxHeight?: string
}

/** What stood in a terminal. It comes from anywhere, so it is text and nothing else. */
export function TerminalOutput({ content, commandMode = false, maxHeight }: TerminalOutputProps) {
  const pieces = useMemo(() => colorizeShellOutput(content, commandMode), [content, commandMode])
  return (
    <TerminalContainer maxHeight={maxHeight}>
      {pieces.map(({ text, className }, index) => (
        <span key={index} className={className}>
          {commandMode ? withoutLongBlanks(text) : withDirectionMarks(text)}
        </span>
      ))}
    </TerminalContainer>
  )
}

function colorizeShellOutput(content: string, commandMode: boolean): ColouredText[] {
  // Of what was typed nothing may be hidden.
  const text = commandMode ? content.replaceAll('\r\n', '\n') : overwriteLines(content)
  if (hasEscapes(text)) return readEscapes(text)
  const lines = text.split('\n')
  const pieces = lines.flatMap((line, index) => [
    ...colorizeLine(line, commandMode),
    ...(index < lines.length - 1 ? [{ text: '\n' }] : []),
  ])
  return joinAlike(pieces)
}

/** Most of an output has no colour; one element for all that follows each other is enough. */
function joinAlike(pieces: readonly ColouredText[]): ColouredText[] {
  const joined: ColouredText[] = []
  for (const piece of pieces) {
    const last = joined.at(-1)
    if (last && last.className === piece.className) last.text += piece.text
    else joined.push({ ...piece })
  }
  return joined
}

export const TerminalContainer = ({
  maxHeight = '15rem',
  children,
}: {
  maxHeight?: string
  children: ReactNode
}) => (
  <div
    data-ui="chat.terminal"
    tabIndex={0}
    className="overflow-auto rounded-lg bg-muted px-3 py-2 font-mono text-xs leading-relaxed wrap-anywhere whitespace-pre-wrap text-muted-foreground select-text"
    style={{ maxHeight }}
  >
    {children}
  </div>
)
