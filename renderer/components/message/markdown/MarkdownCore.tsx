import './markdown.css'

import { createContext, useEffect, useMemo, useRef } from 'react'

import { cn } from '@renderer/components/kit'
import { useLatest } from '@renderer/hooks/useLatest'

import { copySelection } from '../selection/copySelection'
import { CHAT_MARKDOWN_COMPONENTS } from './elements'
import { useRawHtml } from './html/useRawHtml'
import { useSoftArrival } from './reveal/useSoftArrival'
import { selectParagraph } from './selectParagraph'
import { completeMarkdown } from './source/completeMarkdown'
import { MarkdownWriter, type WriterOptions } from './tree/MarkdownWriter'

document.addEventListener('copy', copySelection)

interface MarkdownCoreProps extends WriterOptions {
  children: string
  /** Text that has just arrived appears softly. */
  animated?: boolean
  mode?: 'static' | 'streaming'
  /** Shows what the text leaves open at its end as if it were closed. */
  parseIncompleteMarkdown?: boolean
  className?: string
}

/**
 * The text that is being shown. Read it when something happens, not while drawing: it grows without telling, so that a
 * coming answer doesn't draw each of its blocks again.
 */
const MarkdownBlockContext = createContext<{ readonly content: string }>({ content: '' })

/** Nothing of these reaches the page, whoever wrote the text. */
const DISALLOWED_ELEMENTS = [
  'script',
  'iframe',
  'object',
  'embed',
  'form',
  'button',
  'link',
  'meta',
  'base',
  // Fetches pictures before anybody is asked.
  'source',
]

/**
 * Shows Markdown with the HTML in it, cleaned. The lists and tables of options have to stay the same objects from one
 * drawing to the next.
 */
function MarkdownCore({
  children: text,
  animated = false,
  mode = 'static',
  parseIncompleteMarkdown = false,
  className,
  id,
  components = CHAT_MARKDOWN_COMPONENTS,
  isFile,
  singleDollarMath,
  extraRemarkPlugins,
  extraRehypePlugins,
  disallowedElements = DISALLOWED_ELEMENTS,
  footnoteLabel,
}: MarkdownCoreProps) {
  const writer = useMemo(
    () =>
      new MarkdownWriter({
        id,
        components,
        isFile,
        singleDollarMath,
        extraRemarkPlugins,
        extraRehypePlugins,
        disallowedElements,
        footnoteLabel,
      }),
    [
      id,
      components,
      isFile,
      singleDollarMath,
      extraRemarkPlugins,
      extraRehypePlugins,
      disallowedElements,
      footnoteLabel,
    ],
  )
  const { rehypeRaw, loadRehypeRaw } = useRawHtml()
  const { stretches, lacksHtml } = useMemo(
    () => writer.write(text, { rehypeRaw, complete: parseIncompleteMarkdown ? completeMarkdown : undefined }),
    [writer, text, parseIncompleteMarkdown, rehypeRaw],
  )
  useEffect(() => {
    if (lacksHtml) loadRehypeRaw()
  }, [lacksHtml, loadRehypeRaw])
  const container = useRef<HTMLDivElement>(null)
  useSoftArrival(container, stretches, animated && mode === 'streaming')

  const latest = useLatest(text)
  const block = useMemo(
    () => ({
      get content() {
        return latest.current
      },
    }),
    [latest],
  )

  return (
    <MarkdownBlockContext value={block}>
      <div ref={container} className={cn('markdown', className)} onClick={selectParagraph}>
        {stretches}
      </div>
    </MarkdownBlockContext>
  )
}

interface MarkdownProps extends Omit<WriterOptions, 'extraRemarkPlugins' | 'extraRehypePlugins'> {
  children: string
  rehypePlugins?: WriterOptions['extraRehypePlugins']
  remarkPlugins?: WriterOptions['extraRemarkPlugins']
  className?: string
}

/** A text that is finished. */
export const Markdown = ({ rehypePlugins, remarkPlugins, ...props }: MarkdownProps) => (
  <MarkdownCore
    {...props}
    extraRehypePlugins={rehypePlugins}
    extraRemarkPlugins={remarkPlugins}
    mode="static"
  />
)

interface StreamingMarkdownProps extends MarkdownProps {
  animated?: boolean
  parseIncompleteMarkdown?: boolean
}

/** A text that is still coming, or has come while it was shown. */
export const StreamingMarkdown = ({
  animated = true,
  parseIncompleteMarkdown = true,
  rehypePlugins,
  remarkPlugins,
  ...props
}: StreamingMarkdownProps) => (
  <MarkdownCore
    {...props}
    animated={animated}
    parseIncompleteMarkdown={parseIncompleteMarkdown}
    extraRehypePlugins={rehypePlugins}
    extraRemarkPlugins={remarkPlugins}
    mode="streaming"
  />
)
