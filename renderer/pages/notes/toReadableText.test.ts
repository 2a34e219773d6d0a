import { expect, it } from 'vitest'

import { toReadableText } from './toReadableText'

it('gives the lines of a note to copies and documents as the editor shows them', () => {
  expect(toReadableText('---\ntags: a\n---\nAnn Smith\n12 Main Street\n\n- b\n\n\n- c\n\n\n\nd')).toBe(
    'Ann Smith  \n12 Main Street\n\n- b\n\n\n- c\n\n<br><br>\n\nd',
  )
})
