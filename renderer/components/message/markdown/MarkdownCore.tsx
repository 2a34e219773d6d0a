import './markdown.css'

import {
  createContext,
  type ReactNode,
  type RefObject,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
} from 'react'

import { cn } from '@renderer/components/kit'
import { useLatest } from '@renderer/hooks/useLatest'

import { CHAT_MARKDOWN_COMPONENTS } from './elements'
import { useRawHtml } from './html/useRawHtml'
import { completeMarkdown } from './source/completeMarkdown'
import { MarkdownWriter, type WriterOptions } from './tree/MarkdownWriter'

interface MarkdownCoreProps extends WriterOptions {
  children: string
  /** Blocks that have just arrived fade in. */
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
  const { rehypeRaw, loadRehypeRaw } = useRawHtml()
  const { stretches, lacksHtml } = useMemo(
    () => writer.write(text, { rehypeRaw, complete: parseIncompleteMarkdown ? completeMarkdown : undefined }),
    [writer, text, parseIncompleteMarkdown, rehypeRaw],
  )
  useEffect(() => {
    if (lacksHtml) loadRehypeRaw()
  }, [lacksHtml, loadRehypeRaw])
  const container = useRef<HTMLDivElement>(null)
  useFadeIn(container, stretches, animated && mode === 'streaming')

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
      <div ref={container} className={cn('markdown', className)}>
        {stretches}
      </div>
    </MarkdownBlockContext>
  )
}

const FADE_MS = 200
const MOST_FADING = 10

/** Lets blocks appear softly that come while the text is shown; those that were there from the beginning just are. */
function useFadeIn(
  container: RefObject<HTMLElement | null>,
  stretches: readonly ReactNode[],
  isActive: boolean,
): void {
  /** The last stretch, and how many blocks it had. */
  const seen = useRef<{ stretch: number; blocks: number }>(undefined)
  useLayoutEffect(() => {
    const { children } = container.current!
    const isCalm = matchMedia('(prefers-reduced-motion: reduce)').matches
    if (isActive && seen.current !== undefined && !isCalm) {
      const { stretch, blocks } = seen.current
      const fresh = [...children].slice(stretch).flatMap((element) => [...element.children])
      // Not by style: to take that away at the end, the browser would have to style the whole answer anew.
      for (const block of fresh.slice(blocks).slice(-MOST_FADING)) block.animate({ opacity: [0, 1] }, FADE_MS)
    }
    const last = children.length - 1
    seen.current = { stretch: Math.max(0, last), blocks: children[last]?.childElementCount ?? 0 }
  }, [container, stretches, isActive])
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
