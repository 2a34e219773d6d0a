import { FileSearchIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { type MouseEvent, type ReactNode, useState } from 'react'

import { HoverCard, HoverCardContent, HoverCardTrigger } from '@renderer/components/kit'
import { FallbackFavicon, getWebHostname } from '@renderer/components/links'
import { useOptionalMessageListActions } from '@renderer/components/message-list'

import { cleanMarkdownContent } from '../markdown/source/plainText'
import { KnowledgeDocumentTitle } from './KnowledgeDocumentTitle'
import type { CitationRecord } from './record'
import { isXPostUrl, useXPost } from './xPost'

const isWebSource = ({ url, type }: CitationRecord) => Boolean(url) && type === 'websearch'

interface CitationTooltipProps {
  citation: CitationRecord
  children: ReactNode
}

/** Shows the source of a number while the pointer rests on it. */
export function CitationTooltip({ citation, children }: CitationTooltipProps) {
  const [isOpen, setIsOpen] = useState(false)
  const isWeb = isWebSource(citation)
  if (!isWeb && !citation.title.trim() && !citation.content?.trim()) return children
  return (
    <HoverCard open={isOpen} onOpenChange={setIsOpen} openDelay={150} closeDelay={100}>
      <HoverCardTrigger asChild aria-description={citation.title.trim() || undefined}>
        {children}
      </HoverCardTrigger>
      <HoverCardContent className="p-3 select-text" onClick={(event) => event.stopPropagation()}>
        {isWeb ? (
          <WebCitationHoverContent citation={citation} isOpen={isOpen} />
        ) : (
          <KnowledgeCitationHoverContent citation={citation} />
        )}
      </HoverCardContent>
    </HoverCard>
  )
}

/** Opens a link by the list's own way, where it has one. */
function useOpenLink(url: string) {
  const open = useOptionalMessageListActions()?.openExternalUrl
  return (event: MouseEvent) => {
    if (!open) return
    event.preventDefault()
    void open(url)
  }
}

function WebCitationHoverContent({
  citation: { url, title, content },
  isOpen,
}: {
  citation: CitationRecord
  isOpen: boolean
}) {
  const { t } = useTranslation()
  const hostname = getWebHostname(url) ?? url
  const post = useXPost(url, isOpen && !content?.trim() && isXPostUrl(url))
  const name = post?.author ? `@${post.author}` : title.trim() || hostname
  const text = content?.trim() ? cleanMarkdownContent(content) : post?.text
  const open = useOpenLink(url)
  const link = { href: url, target: '_blank', rel: 'noopener noreferrer', onClick: open }
  return (
    <div data-ui="chat.web-citation-hover-content" className="flex flex-col gap-1.5 text-sm">
      <a
        {...link}
        aria-label={t('message.citation.open', { name })}
        className="flex items-center gap-2 hover:underline"
      >
        <FallbackFavicon hostname={hostname} alt={name} mayAsk={isOpen} />
        <h3 data-ui="chat.web-citation-hover-content.heading" title={name} className="truncate font-medium">
          {name}
        </h3>
      </a>
      {text && (
        <article
          data-ui="chat.web-citation-hover-content.article"
          aria-label={t('message.citation.content')}
          className="line-clamp-3 text-xs wrap-anywhere text-muted-foreground"
        >
          {text}
        </article>
      )}
      <a
        {...link}
        aria-label={t('message.citation.visit', { host: hostname })}
        className="truncate text-xs text-link hover:underline"
      >
        {hostname}
      </a>
    </div>
  )
}

function KnowledgeCitationHoverContent({
  citation: { title, content, document },
}: {
  citation: CitationRecord
}) {
  return (
    <div data-ui="chat.knowledge-citation-hover-content" className="flex flex-col gap-1.5 text-sm">
      {title.trim() && (
        <h3
          data-ui="chat.knowledge-citation-hover-content.heading"
          title={title}
          className="flex items-center gap-2 font-medium"
        >
          <FileSearchIcon size={16} aria-hidden className="shrink-0 text-icon" />
          <KnowledgeDocumentTitle title={title} document={document} />
        </h3>
      )}
      {content?.trim() && (
        <article
          data-ui="chat.knowledge-citation-hover-content.article"
          className="line-clamp-3 text-xs wrap-anywhere text-muted-foreground"
        >
          {cleanMarkdownContent(content)}
        </article>
      )}
    </div>
  )
}
