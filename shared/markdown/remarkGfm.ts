import gfm from 'remark-gfm'
import type { Processor } from 'unified'

/** Tables, tasks, footnotes and struck words. Between single tildes nothing is struck: "5~10 €, 3~4 days" are ranges. */
export function remarkGfm(this: Processor): void {
  gfm.call(this, { singleTilde: false })
}
