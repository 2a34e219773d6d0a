import {
  CodeIcon,
  DownloadIcon,
  ExternalLinkIcon,
  EyeIcon,
  FileCodeIcon,
  type LucideIcon,
  MaximizeIcon,
} from 'lucide-react'
import { useEffect, useId, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { Button, CopyButton, NormalTooltip } from '@renderer/components/kit'
import { useMessageRenderConfig } from '@renderer/components/message-list'
import { useLatest } from '@renderer/hooks/useLatest'

import { useCodeStyle } from '../code/CodeStyleProvider'
import { CodeViewer } from '../code/CodeViewer'
import { extractHtmlTitle } from '../markdown/source/plainText'
import { useMessageScrollContainer, useRequestScrollReadingControl } from '../scroll'
import { downloadArtifact, openArtifactExternally } from './artifactFiles'
import { ArtifactPreview } from './ArtifactPreview'
import { type ArtifactKind, HtmlArtifactPopupHost, useArtifactPopupHost } from './popupHost'
import { useRequiresConsent } from './useRequiresConsent'
import { useStreamingPacedHtml } from './useStreamingPacedHtml'

interface MessageHtmlArtifactProps {
  /** Names the page for what the user has let run; absent: a name for the life of the view. */
  artifactId?: string
  html: string
  /** Answers whether it is stored. */
  onSave?: (html: string) => Promise<boolean>
  editable?: boolean
  kind?: ArtifactKind
  isStreaming?: boolean
}

/** A page in a message, shown as a page. Pictures of the conversation leave it out. */
export const MessageHtmlArtifact = (props: MessageHtmlArtifactProps) => (
  <div data-html-artifact="" data-ui="chat.message-html-artifact" className="w-full">
    <HtmlArtifactView {...props} />
  </div>
)

export function HtmlArtifactView({ artifactId, ...rest }: MessageHtmlArtifactProps) {
  const ownId = useId()
  const host = useArtifactPopupHost()
  const content = <HtmlArtifactViewContent artifactId={artifactId ?? ownId} {...rest} />
  return host ? content : <HtmlArtifactPopupHost>{content}</HtmlArtifactPopupHost>
}

/** So high is what isn't measured yet, and the code of a page that is being written. */
const START_HEIGHT = 240
/** Of the list around it. */
const MOST_OF_LIST = 0.8

function HtmlArtifactViewContent({
  artifactId,
  html,
  onSave,
  editable = false,
  kind = 'document',
  isStreaming = false,
}: MessageHtmlArtifactProps & { artifactId: string }) {
  const { t } = useTranslation()
  const { frameStyle } = useCodeStyle()
  const host = useArtifactPopupHost()!
  const title = extractHtmlTitle(html) || t('common.html_preview')
  const [choice, setChoice] = useState<'code' | 'preview'>()
  const paced = useStreamingPacedHtml(html, isStreaming)
  const requiresConsent = useRequiresConsent(paced)
  // Nobody could agree to a page that changes with every word.
  const showsCode = choice ? choice === 'code' : kind === 'fragment' || (isStreaming && requiresConsent)

  const { syncPopup } = host
  useEffect(
    () => syncPopup({ artifactId, kind, html, title, onSave, editable }),
    [syncPopup, artifactId, kind, html, title, onSave, editable],
  )
  const open = () => host.openPopup({ artifactId, kind, html, title, onSave, editable, zoom: 100 })
  const actions: [label: string, Icon: LucideIcon, act: () => void][] = [
    showsCode
      ? [t('preview.label'), EyeIcon, () => setChoice('preview')]
      : [t('preview.source'), CodeIcon, () => setChoice('code')],
    [t('preview.dialog'), MaximizeIcon, open],
    [t('html_artifacts.open_external'), ExternalLinkIcon, () => void openArtifactExternally(html)],
    [t('html_artifacts.download'), DownloadIcon, () => void downloadArtifact(html, title)],
  ]
  return (
    <figure aria-label={title} className="code-block" style={frameStyle}>
      <figcaption className="code-bar">
        <FileCodeIcon size={14} aria-hidden className="shrink-0" />
        <span className="flex-1 truncate font-sans">{title}</span>
        {showsCode && (
          <CopyButton
            textToCopy={html}
            tooltip={t('code_block.copy.source')}
            successFeedback="icon"
            size={16}
            className="size-7"
          />
        )}
        {actions.map(([label, Icon, act]) => (
          <NormalTooltip key={label} content={label}>
            <Button variant="ghost" size="icon-sm" aria-label={label} onClick={act}>
              <Icon aria-hidden />
            </Button>
          </NormalTooltip>
        ))}
      </figcaption>
      {showsCode ? (
        <Source html={html} isStreaming={isStreaming} />
      ) : (
        <FittedPreview artifactId={artifactId} kind={kind} html={paced} title={title} />
      )}
    </figure>
  )
}

/** As high as the page, up to most of the list; beyond that it scrolls by itself. */
function FittedPreview(props: { artifactId: string; kind: ArtifactKind; html: string; title: string }) {
  const [height, setHeight] = useState<number>()
  const [most, setMost] = useState(Infinity)
  const box = useRef<HTMLDivElement>(null)
  const getScrollContainer = useMessageScrollContainer()
  const requestReadingControl = useRequestScrollReadingControl(box)
  const measure = useLatest((next: number) => {
    setHeight(next)
    setMost(getMaxPreviewHeight(box.current, getScrollContainer()))
  })
  const requiresConsent = useRequiresConsent(props.html)
  const host = useArtifactPopupHost()
  const asks =
    requiresConsent &&
    props.kind === 'document' &&
    host?.approvedInteractiveHtmlById.get(props.artifactId) !== props.html
  return (
    <div ref={box} style={asks ? undefined : { height: Math.min(height ?? START_HEIGHT, most) }}>
      <ArtifactPreview
        {...props}
        onHeight={(next) => measure.current(next)}
        onAccept={requestReadingControl}
      />
    </div>
  )
}

export function getMaxPreviewHeight(preview: Element | null, list: HTMLElement | null): number {
  const box = list?.contains(preview) ? Math.max(list.clientHeight, list.offsetHeight) : 0
  return Math.max(1, Math.floor((box || innerHeight) * MOST_OF_LIST))
}

function Source({ html, isStreaming }: { html: string; isStreaming: boolean }) {
  const { fontSize } = useMessageRenderConfig()
  const box = useRef<HTMLDivElement>(null)
  useEffect(() => {
    if (isStreaming) box.current?.firstElementChild?.scrollTo({ top: Number.MAX_SAFE_INTEGER })
  }, [html, isStreaming])
  return (
    <div ref={box}>
      <CodeViewer
        value={html}
        language="html"
        fontSize={fontSize - 1}
        maxHeight={isStreaming ? START_HEIGHT : 2 * START_HEIGHT}
        wrapped
      />
    </div>
  )
}
