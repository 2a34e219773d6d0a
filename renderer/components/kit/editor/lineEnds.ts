import {
  type EditorState,
  MapMode,
  RangeSet,
  RangeSetBuilder,
  RangeValue,
  StateEffect,
  StateField,
} from '@codemirror/state'

/** A line ending that differs from the usual one of the text. It moves and is deleted with the text around it. */
class OddLineEnd extends RangeValue {
  constructor(readonly text: string) {
    super()
  }
  override startSide = 1
  override endSide = 1
  override mapMode = MapMode.TrackAfter
  override eq(other: RangeValue): boolean {
    return other instanceof OddLineEnd && other.text === this.text
  }
}

interface LineEnds {
  usual: string
  odd: RangeSet<OddLineEnd>
}

export function readLineEnds(text: string): LineEnds {
  if (!text.includes('\r')) return { usual: '\n', odd: RangeSet.empty }
  const ends = [...text.matchAll(/\r\n?|\n/g)]
  const count = (end: string) => ends.filter(([found]) => found === end).length
  const usual = ['\r\n', '\n', '\r'].toSorted((a, b) => count(b) - count(a))[0]!

  const odd = new RangeSetBuilder<OddLineEnd>()
  let dropped = 0
  for (const { 0: end, index } of ends) {
    const position = index - dropped
    if (end !== usual) odd.add(position, position, new OddLineEnd(end))
    dropped += end.length - 1
  }
  return { usual, odd: odd.finish() }
}

export const setLineEnds = StateEffect.define<LineEnds>()

/** The line endings of the loaded text, because CodeMirror itself keeps only line feeds. */
export const lineEnds = StateField.define<LineEnds>({
  create: () => ({ usual: '\n', odd: RangeSet.empty }),
  update(ends, transaction) {
    for (const effect of transaction.effects) if (effect.is(setLineEnds)) return effect.value
    if (!transaction.docChanged || ends.odd.size === 0) return ends
    return { ...ends, odd: ends.odd.map(transaction.changes) }
  },
})

/** The text of the editor with its original line endings. */
export function readText(state: EditorState): string {
  const text = state.doc.toString()
  const ends = state.field(lineEnds, false)
  if (!ends || (ends.usual === '\n' && ends.odd.size === 0)) return text
  if (ends.odd.size === 0) return text.replaceAll('\n', ends.usual)
  const odd = new Map<number, string>()
  for (const cursor = ends.odd.iter(); cursor.value; cursor.next()) odd.set(cursor.from, cursor.value.text)
  return text.replace(/\n/g, (_, position: number) => odd.get(position) ?? ends.usual)
}
