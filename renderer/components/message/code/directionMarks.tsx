import './code.css'

import type { ReactNode } from 'react'

/** Invisible characters; some of them turn round the order of those around them. */
const INVISIBLE = String.raw`[\p{Bidi_Control}\xAD\u200B\u2060-\u2064]+`
/** Empty lines, and what looks like blanks. */
const BLANK = String.raw`(?:[^\S\n]*\n){4,}|(?:[^\S\n]|[\u115F\u1160\u2800\u3164\uFFA0]){20,}`
const MARKS = new RegExp(INVISIBLE, 'gu')
const MARKS_AND_BLANKS = new RegExp(`${INVISIBLE}|${BLANK}`, 'gu')

/**
 * Text that somebody may run. Each mark of direction is shown by its number and has no effect, so that a command reads
 * as it is; it stays in the text for whoever copies it.
 */
export const withDirectionMarks = (text: string): ReactNode => mark(text, MARKS)

/** The same for whoever is asked about it: nothing stands out of sight behind a long emptiness. */
export const withoutLongBlanks = (text: string): ReactNode => mark(text, MARKS_AND_BLANKS)

function mark(text: string, signs: RegExp): ReactNode {
  const pieces: ReactNode[] = []
  let end = 0
  for (const { 0: found, index } of text.matchAll(signs)) {
    const isBlank = /^[\s\u115F\u1160\u2800\u3164\uFFA0]/.test(found)
    pieces.push(
      text.slice(end, index),
      <span
        key={index}
        className={isBlank ? 'direction-mark blank' : 'direction-mark'}
        data-name={nameOf(found, isBlank)}
      >
        {found}
      </span>,
    )
    end = index + found.length
    // What follows stands on a line of its own.
    if (found.endsWith('\n')) end -= 1
  }
  return pieces.length > 0 ? [...pieces, text.slice(end)] : text
}

function nameOf(found: string, isBlank: boolean): string {
  const lines = found.split('\n').length - 1
  if (lines > 0) return `↵ × ${lines}`
  const sign = isBlank ? '␣' : `U+${found.codePointAt(0)!.toString(16).toUpperCase().padStart(4, '0')}`
  return found.length > 1 ? `${sign} × ${found.length}` : sign
}
