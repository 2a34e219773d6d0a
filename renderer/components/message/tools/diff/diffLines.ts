import { prepareCodeChanges } from '@renderer/components/kit'

/** A line of either text or of both; its places count from 0. */
export interface DiffLine {
  kind: 'same' | 'removed' | 'added'
  old?: number
  new?: number
}

/** How the lines of one text become those of another. */
export function diffLines(oldLines: readonly string[], newLines: readonly string[]): DiffLine[] {
  const write = createAlphabet()
  const changes = prepareCodeChanges(write(oldLines), write(newLines))
  const lines: DiffLine[] = []
  let [oldPlace, newPlace] = [0, 0]
  const keepUpTo = (end: number) => {
    while (oldPlace < end) lines.push({ kind: 'same', old: oldPlace++, new: newPlace++ })
  }
  for (const { from, to, insert } of changes) {
    keepUpTo(from)
    while (oldPlace < to) lines.push({ kind: 'removed', old: oldPlace++ })
    for (let count = insert.length; count > 0; count -= 1) lines.push({ kind: 'added', new: newPlace++ })
  }
  keepUpTo(oldLines.length)
  return lines
}

/** Beyond the letters that mean something, such as a line feed. */
const FIRST_LETTER = 0x100

/** Writes a list of lines as a word with a letter for each, so that lines compare like letters. */
function createAlphabet() {
  const letters = new Map<string, string>()
  return (lines: readonly string[]): string =>
    lines
      .map((line) => {
        const letter = letters.get(line) ?? String.fromCharCode(FIRST_LETTER + letters.size)
        letters.set(line, letter)
        return letter
      })
      .join('')
}
