import { createContext, type ReactNode, use, useMemo } from 'react'

import type { CitationRecord } from '../citations/record'

/** What the views inside a Markdown text may want to know of it. */
interface ChatMarkdownRenderContext {
  blockId: string
  /** The sources that the text may point to, by the number that it shows. */
  citationRegistry: ReadonlyMap<number, CitationRecord>
  inlineHtmlPreviewMode: boolean
  isStreaming: boolean
}

const Context = createContext<ChatMarkdownRenderContext | undefined>(undefined)

export function ChatMarkdownRenderProvider({
  blockId,
  citationRegistry,
  inlineHtmlPreviewMode,
  isStreaming,
  children,
}: ChatMarkdownRenderContext & { children: ReactNode }) {
  const value = useMemo(
    () => ({ blockId, citationRegistry, inlineHtmlPreviewMode, isStreaming }),
    [blockId, citationRegistry, inlineHtmlPreviewMode, isStreaming],
  )
  return <Context value={value}>{children}</Context>
}

/** Undefined outside a conversation. */
export const useChatMarkdownRender = (): ChatMarkdownRenderContext | undefined => use(Context)
