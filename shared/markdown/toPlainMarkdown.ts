import { processLatexBrackets } from './latexBrackets.ts'
import { limitMarks } from './limitMarks.ts'
import { mendMarkdown } from './mendMarkdown.ts'

interface Reading {
  /** The text is still being streamed, and what is open will be closed later. */
  isGrowing?: boolean
  /** False where a single dollar is just a dollar, not the delimiter of a formula. */
  singleDollarMath?: boolean
}

/**
 * Converts a model's answer into Markdown that means the same by the standard; `remarkAnswer` handles the rest. Not for
 * texts by people, which must stay exactly as they are.
 */
export function toPlainMarkdown(text: string, { isGrowing, singleDollarMath = true }: Reading = {}): string {
  const mended = mendMarkdown(text, { isGrowing })
  // Where a single dollar is just a dollar, three enclose an inline formula. `limitMarks` comes last, since a bracket
  // that it escapes would begin a formula.
  return limitMarks(processLatexBrackets(mended, singleDollarMath ? '$' : '$$$'))
}
