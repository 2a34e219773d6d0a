import './code.css'

import type { ReactNode } from 'react'

/** Invisible characters that turn round the order of those around them. */
const MARK = /(\p{Bidi_Control})/u

/**
 * Text that somebody may run. Each mark of direction is shown by its number and has no effect, so that a command reads
 * as it is; it stays in the text for whoever copies it.
 */
export const withDirectionMarks = (text: string): ReactNode =>
  MARK.test(text)
    ? text.split(MARK).map((piece, index) =>
        index % 2 ? (
          <span key={index} className="direction-mark" data-name={nameOf(piece)}>
            {piece}
          </span>
        ) : (
          piece
        ),
      )
    : text

const nameOf = (mark: string) => `U+${mark.codePointAt(0)!.toString(16).toUpperCase().padStart(4, '0')}`
