import { escapePattern } from '@shared/utils/escapePattern'
import { searchPattern } from '@shared/utils/searchPattern'
import type { ComponentProps } from 'react'

import { cn } from '../classes'
import { mergeUiProps } from '../uiProps'

interface HighlightTextProps extends Omit<ComponentProps<'span'>, 'children'> {
  text: string
  /** Text to highlight, matched as one phrase; in a list, each phrase is highlighted. */
  keyword?: string | readonly string[]
  caseSensitive?: boolean
}

/** A text with the matches of a search highlighted. */
export function HighlightText({
  text,
  keyword,
  caseSensitive = false,
  className,
  ...rest
}: HighlightTextProps) {
  const phrases = [keyword ?? []]
    .flat()
    .filter(Boolean)
    .map(caseSensitive ? escapePattern : searchPattern)
  const pieces = phrases.length
    ? text.split(new RegExp(`(${phrases.join('|')})`, caseSensitive ? 'u' : 'iu'))
    : [text]
  return (
    <span className={cn(className)} {...mergeUiProps(rest, 'ui.highlight-text')}>
      {pieces.map((piece, index) =>
        // Every other piece is a match.
        index % 2 ? (
          <mark key={index} className="rounded-xs bg-warning/30 text-inherit">
            {piece}
          </mark>
        ) : (
          piece
        ),
      )}
    </span>
  )
}
