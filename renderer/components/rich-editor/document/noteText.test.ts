import { getSchema } from '@tiptap/core'
import { Transform } from '@tiptap/pm/transform'
import { expect, it } from 'vitest'

import { noteNodes } from '../nodes'
import { NoteText } from './noteText'

const schema = getSchema(noteNodes)

/** Writes a letter behind a word, as somebody would in the editor. */
function typeBehind(text: string, word: string, letter = 'X') {
  const note = new NoteText(text, schema)
  const change = new Transform(note.doc)
  let place = -1
  note.doc.descendants((node, position) => {
    const index = node.text?.indexOf(word) ?? -1
    if (index >= 0 && place < 0) place = position + index + word.length
  })
  expect(place, word).toBeGreaterThan(0)
  change.insert(place, note.doc.type.schema.text(letter))
  const changed = note.write(change.doc)
  change.delete(place, place + letter.length)
  return { changed, restored: note.write(change.doc) }
}

it.each([
  ['a paragraph', 'One *two*\nthree.\n\n\n# Four\nfive\n', 'five'],
  ['Windows line ends', '\uFEFF# One\r\n\r\n* a\r\n* b\r\n', 'b'],
  ['a list of its own style', '+ one\n\n+ two\n    + three\n', 'two'],
])('changes only the letter in %s', (_, text, word) => {
  const { changed, restored } = typeBehind(text, word)
  expect(changed).toBe(text.replace(word, `${word}X`))
  expect(restored).toBe(text)
})
