import { toPlainMarkdown } from '@shared/markdown/toPlainMarkdown'
import { useMemo, useState } from 'react'

import { createHtmlRangeFinder, transformMarkdownOutsideHtmlArtifacts } from './source/htmlArtifacts'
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
      const markdown = removeSvgEmptyLines(toPlainMarkdown(text, { isGrowing, singleDollarMath }))
      return postProcess ? postProcess(markdown) : markdown
    }
    return keepsHtml
      ? transformMarkdownOutsideHtmlArtifacts(source, transform, findHtmlRanges)
      : transform(source)
  }, [source, singleDollarMath, keepsHtml, isGrowing, postProcess, findHtmlRanges])
}
