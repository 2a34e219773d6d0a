import { keepLines } from '@shared/markdown/keepLines'
import { replaceOutsideCode } from '@shared/markdown/ranges'

const FRONT_MATTER = /^---\r?\n(?=[\w-]+[ \t]*:)[^]*?\r?\n---[ \t]*(?:\r?\n|$)\s*/

/** Room between two texts, such as below a question. Within a list it would end that. */
const EMPTY_LINES = /(?<=\S[ \t]*\n\n)\n+(?=\S)(?!(?:[-+*]|\d{1,9}[.)])[ \t])/g

/** The text for readers: without the data that programs keep at its top, and in the lines that the editor shows. */
export const toReadableText = (text: string): string =>
  replaceOutsideCode(
    keepLines(text.replace(FRONT_MATTER, '')),
    [EMPTY_LINES],
    (lines) => `${'<br>'.repeat(lines.length)}\n\n`,
  )
