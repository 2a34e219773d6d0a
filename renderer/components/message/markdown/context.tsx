import { createContext, type ReactNode, use, useMemo } from 'react'

import type { CitationRecord } from '../citations/record'

/** What the views inside a Markdown text may want to know of it. */
interface ChatMarkdownRenderContext {
  blockId: string
  /** The sources that the text may point to, by the number that it shows. */
  citationRegistry: ReadonlyMap<number, CitationRecord>
  inlineHtmlPreviewMode: boolean
}

const Context = createContext<ChatMarkdownRenderContext | undefined>(undefined)

/**
 * Whether the text grows. Read it only for what may still be incomplete, as with `isOpen && use(IsStreamingContext)`: all
 * who read it are drawn again when the answer ends.
 */
export const IsStreamingContext = createContext(false)

export function ChatMarkdownRenderProvider({
  blockId,
  citationRegistry,
  inlineHtmlPreviewMode,
  isStreaming,
  children,
}: ChatMarkdownRenderContext & { isStreaming: boolean; children: ReactNode }) {
  const value = useMemo(
    () => ({ blockId, citationRegistry, inlineHtmlPreviewMode }),
    [blockId, citationRegistry, inlineHtmlPreviewMode],
  )
  return (
    <Context value={value}>
      <IsStreamingContext value={isStreaming}>{children}</IsStreamingContext>
    </Context>
  )
}

/** Undefined outside a conversation. */
export const useChatMarkdownRender = (): ChatMarkdownRenderContext | undefined => use(Context)
