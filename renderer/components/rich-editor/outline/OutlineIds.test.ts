import { getSchema } from '@tiptap/core'
import { expect, it } from 'vitest'

import { NoteText } from '../document/noteText'
import { noteNodes } from '../nodes'
import { findHeadings } from './OutlineIds'

it('names headings with their formulas', () => {
  const { doc } = new NoteText('# Area $x^2$\n\n## $E$\n\n# ', getSchema(noteNodes))
  expect(findHeadings(doc).map(({ textContent }) => textContent)).toEqual(['Area x^2', 'E'])
})
