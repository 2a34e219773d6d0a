import gfm from 'remark-gfm'
import type { Processor } from 'unified'

import { addSyntax } from './addSyntax.ts'
import { knownTagsOnly } from './tags.ts'

/**
 * Tables, tasks, footnotes and struck words, and no tags but those of HTML. Between single tildes nothing is struck:
 * "5~10 €, 3~4 days" are ranges.
 */
export function remarkGfm(this: Processor): void {
  gfm.call(this, { singleTilde: false })
  addSyntax(this, knownTagsOnly)
}
