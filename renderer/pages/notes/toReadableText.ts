import { keepLines } from '@shared/markdown/keepLines'

const FRONT_MATTER = /^---\r?\n(?=[\w-]+[ \t]*:)[^]*?\r?\n---[ \t]*(?:\r?\n|$)\s*/

/** The text for readers: without the data that programs keep at its top, and in the lines that the editor shows. */
export const toReadableText = (text: string): string => keepLines(text.replace(FRONT_MATTER, ''))
