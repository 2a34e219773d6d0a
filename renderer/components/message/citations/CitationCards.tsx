import { FileSearchIcon } from 'lucide-react'

import { Skeleton } from '@renderer/components/kit'
import { FallbackFavicon, getWebHostname } from '@renderer/components/links'
import { useOptionalMessageListActions } from '@renderer/components/message-list'

import { cleanMarkdownContent } from '../markdown/source/plainText'
import { CopyButton, type CopyButtonActions } from '../selection/CopyButton'
import { SelectionContextMenu } from '../selection/SelectionContextMenu'
import { KnowledgeDocumentTitle } from './KnowledgeDocumentTitle'
import { Passage } from './Passage'
import { type CitationPreviewSession, useCitationPreview, useCitationPreviewSession } from './previews'
import type { CitationRecord, KnowledgeDocumentRef } from './record'

interface CardActions extends CopyButtonActions {
  openPath?: (path: string) => unknown
  openExternalUrl?: (url: string) => unknown
}

/** All sources of an answer, one below the other. */
export function CitationsPanel({
  citations,
  ...actions
}: { citations: readonly CitationRecord[] } & CardActions) {
  const session = useCitationPreviewSession()
  return (
    <ol className="flex flex-col gap-1">
      {citations.map((citation) => (
        <li key={citation.number}>
          {citation.type === 'websearch' ? (
            <WebCitationCard citation={citation} session={session} {...actions} />
          ) : (
            <KnowledgeCitationCard citation={citation} {...actions} />
          )}
        </li>
      ))}
    </ol>
  )
}

interface WebCitationCardProps extends CardActions {
  citation: CitationRecord
  session: CitationPreviewSession
}

function WebCitationCard({ citation, session, ...given }: WebCitationCardProps) {
  const { url, title, number } = citation
  const { content, isLoading } = useCitationPreview(citation.content ? '' : url, session)
  const text = cleanMarkdownContent(citation.content ?? content ?? '')
  const hostname = getWebHostname(url) ?? url
  return (
    <Card
      number={number}
      icon={<FallbackFavicon hostname={hostname} mayAsk />}
      title={title.trim() || hostname}
      url={url}
      text={text}
      actions={given}
      isLoading={isLoading}
    />
  )
}

function KnowledgeCitationCard({ citation, ...given }: { citation: CitationRecord } & CardActions) {
  const { number, title, url, content = '', showFavicon, document } = citation
  const text = cleanMarkdownContent(content)
  return (
    <Card
      number={number}
      icon={showFavicon && <FileSearchIcon size={16} aria-hidden className="shrink-0 text-icon" />}
      title={title}
      url={url}
      document={document}
      text={text}
      actions={given}
    />
  )
}

interface CardProps {
  number: number
  icon: React.ReactNode
  title: string
  url: string
  document?: KnowledgeDocumentRef
  text: string
  actions: CardActions
  isLoading?: boolean
}

/** Files that the application keeps are cited under this address. */
const STORED_FILE = 'http://file/'

function Card(props: CardProps) {
  const { number, icon, title, url, document, text, actions: given, isLoading } = props
  const offered = useOptionalMessageListActions()
  const { openPath, openExternalUrl } = { ...offered, ...given }
  const open = (event: React.MouseEvent) => {
    const act = url.startsWith('file://')
      ? openPath
      : url.startsWith(STORED_FILE)
        ? undefined
        : openExternalUrl
    if (!act) return // The link opens by itself.
    event.preventDefault()
    void act(url)
  }
  return (
    <SelectionContextMenu>
      <div className="group relative rounded-xl p-3 transition-colors hover:bg-accent/50">
        <div className="flex items-center gap-2 pe-8 text-sm font-medium">
          {icon}
          {url ? (
            <a
              href={url}
              target="_blank"
              rel="noreferrer"
              className="truncate hover:underline"
              onClick={open}
            >
              {title}
            </a>
          ) : (
            <KnowledgeDocumentTitle title={title} document={document} />
          )}
        </div>
        <span className="absolute top-3 right-3 flex size-5 items-center justify-center rounded-full bg-secondary text-2xs tabular-nums transition-opacity group-hover:opacity-0">
          {number}
        </span>
        {text && <CopyButton content={text} actions={given} className="top-3 right-2" />}
        <div className="mt-1.5 text-xs text-muted-foreground">
          {isLoading ? (
            <Skeleton className="h-8" />
          ) : (
            text && <Passage text={text} className="line-clamp-6" />
          )}
        </div>
      </div>
    </SelectionContextMenu>
  )
}
