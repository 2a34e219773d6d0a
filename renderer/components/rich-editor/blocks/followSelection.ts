import type { Node } from '@tiptap/pm/model'
import { type EditorState, type Selection, TextSelection } from '@tiptap/pm/state'

/** Where the cursor belongs in a newer version of its text: what was written before it moves it along. */
export function followSelection({ doc, selection }: EditorState, newer: Node): Selection {
  const start = doc.content.findDiffStart(newer.content) ?? doc.content.size
  const end = doc.content.findDiffEnd(newer.content) ?? { a: start, b: start }
  const follow = (place: number) => {
    if (place <= start) return place
    return place >= end.a ? place + end.b - end.a : (findBlock(doc, place, newer) ?? start)
  }
  const [anchor, head] = [selection.anchor, selection.head].map((place) =>
    newer.resolve(Math.min(follow(place), newer.content.size)),
  )
  return TextSelection.between(anchor!, head!)
}

/** Something has changed on both sides; the block itself may be the same. */
function findBlock(doc: Node, place: number, newer: Node): number | undefined {
  const { node, offset } = doc.childAfter(place)
  let found: number | undefined
  newer.forEach((other, start) => {
    if (node && other.eq(node)) found ??= start + place - offset
  })
  return found
}
