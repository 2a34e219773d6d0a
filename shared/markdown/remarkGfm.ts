import gfm from 'remark-gfm'
import type { Processor } from 'unified'

import { addSyntax } from './addSyntax.ts'
import { knownTagsOnly } from './tags.ts'

/**
 * Tables, task lists, footnotes and struck text. Only tags that HTML has are read as tags, and single tildes strike
 * nothing: "5~10 €, 3~4 days" are ranges.
 */
export function remarkGfm(this: Processor): void {
  gfm.call(this, { singleTilde: false })
  addSyntax(this, knownTagsOnly)
}
