import './markdown.css'

import { createContext, type CSSProperties, useMemo } from 'react'

import { cn } from '@renderer/components/kit'
import { useLatest } from '@renderer/hooks/useLatest'

import { CHAT_MARKDOWN_COMPONENTS } from './elements'
import { completeMarkdown } from './source/completeMarkdown'
import { MarkdownWriter, type WriterOptions } from './tree/MarkdownWriter'

/** How what has just arrived appears. */
export interface MarkdownAnimation {
  /** Milliseconds in which a new block fades in. */
  duration: number
}

export interface MarkdownCoreProps extends WriterOptions {
  children: string
  animated?: MarkdownAnimation | false
  mode?: 'static' | 'streaming'
  /** Shows what the text leaves open at its end as if it were closed. */
  parseIncompleteMarkdown?: boolean
  className?: string
}

/**
 * The text that is being shown. Read it when something happens, not while drawing: it grows without telling, so that a
 * coming answer doesn't draw each of its blocks again.
 */
export const MarkdownBlockContext = createContext<{ readonly content: string }>({ content: '' })

/** Nothing of these reaches the page, whoever wrote the text. */
export const DISALLOWED_ELEMENTS = [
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
export function MarkdownCore({
  children: text,
  animated = false,
  mode = 'static',
  parseIncompleteMarkdown = false,
  className,
  id,
  components = CHAT_MARKDOWN_COMPONENTS,
  plugins,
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
        plugins,
        extraRemarkPlugins,
        extraRehypePlugins,
        disallowedElements,
        footnoteLabel,
      }),
    [id, components, plugins, extraRemarkPlugins, extraRehypePlugins, disallowedElements, footnoteLabel],
  )
  const blocks = useMemo(
    () => writer.write(parseIncompleteMarkdown ? completeMarkdown(text) : text),
    [writer, text, parseIncompleteMarkdown],
  )
  const latest = useLatest(text)
  const block = useMemo(
    () => ({
      get content() {
        return latest.current
      },
    }),
    [latest],
  )

  const isAnimating = animated && mode === 'streaming'
  return (
    <MarkdownBlockContext value={block}>
      <div
        className={cn('markdown', className)}
        data-animating={isAnimating || undefined}
        style={isAnimating ? ({ '--markdown-fade': `${animated.duration}ms` } as CSSProperties) : undefined}
      >
        {blocks}
      </div>
    </MarkdownBlockContext>
  )
}

export interface MarkdownProps extends Omit<WriterOptions, 'extraRemarkPlugins' | 'extraRehypePlugins'> {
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

const DEFAULT_ANIMATION: MarkdownAnimation = { duration: 200 }

export interface StreamingMarkdownProps extends MarkdownProps {
  animated?: MarkdownAnimation | false
  parseIncompleteMarkdown?: boolean
}

/** A text that is still coming, or has come while it was shown. */
export const StreamingMarkdown = ({
  animated = DEFAULT_ANIMATION,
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
