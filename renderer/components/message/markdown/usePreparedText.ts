import { mendMarkdown } from '@shared/markdown/mendMarkdown'
import { useMemo, useState } from 'react'

import { createHtmlRangeFinder, transformMarkdownOutsideHtmlArtifacts } from './source/htmlArtifacts'
import { processLatexBrackets } from './source/latexBrackets'
import { removeSvgEmptyLines } from './source/svg'

interface Preparation {
  singleDollarMath: boolean
  /** HTML documents and blocks keep their exact text. */
  keepsHtml: boolean
  /** Its end is still to come. */
  isGrowing: boolean
  postProcess?: (markdown: string) => string
}

/** What a model wrote, in the form that is read as Markdown. */
export function usePreparedText(
  source: string,
  { singleDollarMath, keepsHtml, isGrowing, postProcess }: Preparation,
): string {
  const [findHtmlRanges] = useState(createHtmlRangeFinder)
  return useMemo(() => {
    const transform = (text: string) => {
      // Where a single dollar is a dollar, three mark a formula within a line.
      const formulas = processLatexBrackets(mendMarkdown(text, { isGrowing }), singleDollarMath ? '$' : '$$$')
      const markdown = removeSvgEmptyLines(formulas)
      return postProcess ? postProcess(markdown) : markdown
    }
    return keepsHtml
      ? transformMarkdownOutsideHtmlArtifacts(source, transform, findHtmlRanges)
      : transform(source)
  }, [source, singleDollarMath, keepsHtml, isGrowing, postProcess, findHtmlRanges])
}
