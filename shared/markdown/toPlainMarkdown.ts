import { processLatexBrackets } from './latexBrackets.ts'
import { limitMarks } from './limitMarks.ts'
import { mendMarkdown } from './mendMarkdown.ts'

interface Reading {
  /** What is open is taken to be closed later. */
  isGrowing?: boolean
  /** False where a single dollar is just a dollar. */
  singleDollarMath?: boolean
}

/**
 * What a model means, in Markdown that says so by the letter; `remarkAnswer` knows the rest. Not for what people write, whose
 * every letter counts.
 */
export function toPlainMarkdown(text: string, { isGrowing, singleDollarMath = true }: Reading = {}): string {
  const mended = mendMarkdown(text, { isGrowing })
  // Where a single dollar is a dollar, three mark a formula within a line. Last, since a bracket with a backslash would begin one.
  return limitMarks(processLatexBrackets(mended, singleDollarMath ? '$' : '$$$'))
}
