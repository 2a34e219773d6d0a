/**
 * Models quote a text with other indentation, other blanks or escapes written out. Each way of reading the quote proposes
 * passages that really stand in the file; the first one that stands there once is replaced. Nothing is guessed between
 * two places.
 */
export function replaceWithFuzzyMatch(
  content: string,
  oldText: string,
  newText: string,
  replaceAll = false,
): string {
  // Models know nothing of the line ends of Windows, and the file keeps them.
  if (!content.includes('\r\n') || /(?<!\r)\n/.test(content))
    return replacePassage(content, oldText, newText, replaceAll)
  const [plain, wanted, fresh] = [content, oldText, newText].map((text) => text.replaceAll('\r\n', '\n'))
  return replacePassage(plain!, wanted!, fresh!, replaceAll).replaceAll('\n', '\r\n')
}

function replacePassage(content: string, oldText: string, newText: string, replaceAll: boolean): string {
  if (oldText === newText) throw new Error('old_string and new_string must be different')
  let isFound = false
  for (const propose of READINGS) {
    for (const passage of propose(content, oldText)) {
      const at = passage.trim() === '' && passage !== oldText ? -1 : content.indexOf(passage)
      if (passage === '' || at < 0) continue
      isFound = true
      if (replaceAll) return content.split(passage).join(newText)
      if (content.lastIndexOf(passage) !== at) continue
      return content.slice(0, at) + newText + content.slice(at + passage.length)
    }
  }
  throw new Error(
    isFound
      ? 'Found multiple matches for old_string. Provide more surrounding lines in old_string to identify the correct match.'
      : 'old_string not found in content',
  )
}

type Reading = (content: string, oldText: string) => Iterable<string>

const linesOf = (text: string) => text.split('\n')

/** Runs of so many lines that read alike. */
function* windowsLike(
  content: string,
  count: number,
  isAlike: (lines: readonly string[], text: string) => boolean,
): Generator<string> {
  const lines = linesOf(content)
  for (let start = 0; start + count <= lines.length; start += 1) {
    const window = lines.slice(start, start + count)
    const text = window.join('\n')
    if (isAlike(window, text)) yield text
  }
}

function* exactly(_: string, oldText: string) {
  yield oldText
}

function* withoutOuterBlanksOfLines(content: string, oldText: string) {
  const wanted = linesOf(oldText).map((line) => line.trim())
  if (wanted.at(-1) === '' && oldText.endsWith('\n')) wanted.pop()
  yield* windowsLike(content, wanted.length, (lines) =>
    lines.every((line, index) => line.trim() === wanted[index]),
  )
}

const normalizeBlanks = (text: string) => text.replace(/\s+/g, ' ').trim()

function* withAnyBlanks(content: string, oldText: string) {
  const wanted = normalizeBlanks(oldText)
  if (!wanted) return
  const words = wanted.split(' ').map((word) => word.replace(/[.*+?^${}()|[\]\\]/g, '\\$&'))
  const passage = new RegExp(words.join('\\s+'))
  for (const line of linesOf(content)) {
    const normalized = normalizeBlanks(line)
    if (normalized === wanted) yield line
    else if (normalized.includes(wanted)) yield passage.exec(line)?.[0] ?? ''
  }
  const count = linesOf(oldText).length
  if (count > 1) yield* windowsLike(content, count, (_, text) => normalizeBlanks(text) === wanted)
}

function withoutIndentation(text: string): string {
  const lines = linesOf(text)
  const said = lines.filter((line) => line.trim() !== '')
  const indentation = Math.min(...said.map((line) => line.length - line.trimStart().length))
  return lines.map((line) => (line.trim() === '' ? line : line.slice(indentation))).join('\n')
}

function* withAnyIndentation(content: string, oldText: string) {
  const wanted = withoutIndentation(oldText)
  const count = linesOf(oldText).length
  yield* windowsLike(content, count, (_, text) => withoutIndentation(text) === wanted)
}

const ESCAPES: Record<string, string> = { n: '\n', t: '\t', r: '\r' }
const unescape = (text: string) =>
  text.replace(/\\([ntr'"`\\\n$])/g, (_, sign: string) => ESCAPES[sign] ?? sign)

function* withoutEscapes(content: string, oldText: string) {
  const wanted = unescape(oldText)
  yield wanted
  yield* windowsLike(content, linesOf(wanted).length, (_, text) => unescape(text) === wanted)
}

function* withoutOuterBlanks(content: string, oldText: string) {
  const wanted = oldText.trim()
  if (wanted === oldText) return
  yield wanted
  yield* windowsLike(content, linesOf(oldText).length, (_, text) => text.trim() === wanted)
}

/** Blocks that begin and end alike, with at least half of the lines between alike, too: the rest may be misquoted. */
function* betweenSameLines(content: string, oldText: string) {
  const wanted = linesOf(oldText).map((line) => line.trim())
  if (wanted.length < 3) return
  if (oldText.endsWith('\n')) wanted.pop()
  yield* windowsLike(content, wanted.length, (lines) => {
    const found = lines.map((line) => line.trim())
    if (found[0] !== wanted[0] || found.at(-1) !== wanted.at(-1)) return false
    // The block ends where such a line comes next.
    if (found.slice(2, -1).includes(wanted.at(-1)!)) return false
    const said = found.slice(1, -1).flatMap((line, index) => (line || wanted[index + 1] ? [index + 1] : []))
    const same = said.filter((index) => found[index] === wanted[index])
    return same.length >= said.length / 2
  })
}

/** The surest reading first. */
const READINGS: readonly Reading[] = [
  exactly,
  withoutOuterBlanksOfLines,
  withAnyBlanks,
  withAnyIndentation,
  withoutEscapes,
  withoutOuterBlanks,
  betweenSameLines,
]
