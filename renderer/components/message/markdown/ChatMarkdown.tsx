import { useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { useMessageRenderConfig } from '@renderer/components/message-list'

import { HtmlArtifactPopupHost } from '../artifact/popupHost'
import { type CitationRecord, createCitationRegistry } from '../citations/record'
import { ChatMarkdownRenderProvider } from './context'
import { CHAT_MARKDOWN_COMPONENTS, type MarkdownComponents } from './elements'
import { Markdown, StreamingMarkdown } from './MarkdownCore'
import { useRevealedText } from './reveal/useRevealedText'
import { HTML_ARTIFACT_REMARK_PLUGINS } from './source/htmlArtifacts'
import { usePreparedText } from './usePreparedText'

export interface ChatMarkdownBlock {
  id: string
  /** "streaming" while the text grows; "paused" when it was stopped. */
  status: string
  content: string
}

export interface ChatMarkdownProps {
  block: ChatMarkdownBlock
  /** HTML documents and HTML code are shown as the pages that they describe. */
  inlineHtmlPreviewMode?: boolean
  /** The last change to the text before it is read. */
  postProcess?: (markdown: string) => string
  className?: string
  /** Views of elements, in place of the usual ones. */
  components?: MarkdownComponents
  /** The sources whose numbers the text may show. */
  trustedCitations?: readonly CitationRecord[]
}

/**
 * The text of one part of a message, formatted, also while it comes:
 *
 *     <ChatMarkdown block={{ id: partId, status: part.state === 'streaming' ? 'streaming' : 'success', content: part.text }} />
 *
 * Hand it the text as it arrives; it shows it at an even pace by itself. `components`, `postProcess` and
 * `trustedCitations` have to stay the same objects from one drawing to the next, or the whole text is read again. Code
 * in the text needs a `CodeStyleProvider` around the window's content.
 */
export function ChatMarkdown({
  block,
  inlineHtmlPreviewMode = false,
  postProcess,
  className,
  components,
  trustedCitations,
}: ChatMarkdownProps) {
  const { t } = useTranslation()
  const { mathEnableSingleDollar } = useMessageRenderConfig()
  const { text: revealed, isRevealing } = useRevealedText(block.content, block.status === 'streaming')
  const [hasStreamed, setHasStreamed] = useState(isRevealing)
  if (isRevealing && !hasStreamed) setHasStreamed(true)

  const prepared = usePreparedText(revealed, {
    singleDollarMath: mathEnableSingleDollar,
    keepsHtml: inlineHtmlPreviewMode,
    isGrowing: isRevealing,
    postProcess,
  })
  const isStopped = block.status === 'paused' && !block.content
  const text = isStopped ? t('message.chat.completion.paused') : prepared

  const allComponents = useMemo(
    () => components && { ...CHAT_MARKDOWN_COMPONENTS, ...components },
    [components],
  )
  const citationRegistry = useMemo(() => createCitationRegistry(trustedCitations), [trustedCitations])
  const shared = {
    id: block.id,
    singleDollarMath: mathEnableSingleDollar,
    components: allComponents,
    remarkPlugins: inlineHtmlPreviewMode ? HTML_ARTIFACT_REMARK_PLUGINS : undefined,
    footnoteLabel: t('common.footnotes'),
    className,
  }
  const view = (
    <ChatMarkdownRenderProvider
      blockId={block.id}
      citationRegistry={citationRegistry}
      inlineHtmlPreviewMode={inlineHtmlPreviewMode}
      isStreaming={isRevealing}
    >
      {hasStreamed ? (
        // It stays with this one, so that the end of the answer changes nothing that is on the screen.
        <StreamingMarkdown {...shared} animated={isRevealing} parseIncompleteMarkdown={isRevealing}>
          {text}
        </StreamingMarkdown>
      ) : (
        <Markdown {...shared}>{text}</Markdown>
      )}
    </ChatMarkdownRenderProvider>
  )
  return inlineHtmlPreviewMode ? <HtmlArtifactPopupHost>{view}</HtmlArtifactPopupHost> : view
}
