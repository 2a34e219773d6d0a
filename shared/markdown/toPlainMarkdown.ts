import { beginBlocks } from './beginBlocks.ts'
import { keepDepths } from './keepDepths.ts'
import { keepLines } from './keepLines.ts'
import { processLatexBrackets } from './latexBrackets.ts'
import { keepSigns } from './keepSigns.ts'
import { limitMarks } from './limitMarks.ts'
import { mendMarkdown } from './mendMarkdown.ts'

interface Reading {
  /** What is open is taken to be closed later. */
  isGrowing?: boolean
  /** False where a single dollar is just a dollar. */
  singleDollarMath?: boolean
}

/**
 * What a model means, in Markdown that says so by the letter: `readMarkdown` then reads it, or any parser with
 * `markdownSyntax`. Not for what people write, whose every letter counts.
 */
export function toPlainMarkdown(text: string, { isGrowing, singleDollarMath = true }: Reading = {}): string {
  const mended = mendMarkdown(text, { isGrowing })
  // Where a single dollar is a dollar, three mark a formula within a line.
  const formulas = processLatexBrackets(mended, singleDollarMath ? '$' : '$$$')
  // After the formulas, since their lines are none of the text.
  const lines = keepLines(beginBlocks(keepSigns(formulas)), { joinsProse: true })
  // Last, since a bracket with a backslash would begin a formula.
  return limitMarks(keepDepths(lines))
}
