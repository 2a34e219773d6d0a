import { findSameEnds } from '@shared/utils/findSameEnds'

export const findLineEnd = (text: string): string | undefined => /\r?\n/.exec(text)?.[0]

/** The place behind so many letters, where the end of a line counts as one. */
export function skipLetters(text: string, from: number, count: number): number {
  let at = from
  for (let letter = 0; letter < count; letter++) at += text.startsWith('\r\n', at) ? 2 : 1
  return at
}

/** Gives a changed text the line ends of its source, which may differ from line to line. */
export function restoreLineEnds(source: string, text: string, lineEnd: string): string {
  const plain = source.replaceAll('\r\n', '\n')
  const [head, tail] = findSameEnds(plain, text)
  const changed = text.slice(head, text.length - tail).replaceAll('\n', lineEnd)
  const headEnd = skipLetters(source, 0, head)
  return source.slice(0, headEnd) + changed + source.slice(skipLetters(source, 0, plain.length - tail))
}
