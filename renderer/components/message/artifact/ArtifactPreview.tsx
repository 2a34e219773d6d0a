import { FileCodeIcon, ShieldAlertIcon } from 'lucide-react'
import { useId } from 'react'
import { useTranslation } from 'react-i18next'

import { GuestFrame } from '@renderer/components/guest-frame'
import { Badge, NormalTooltip } from '@renderer/components/kit'

import { withoutScripts } from './staticHtml'
import { type ArtifactKind, useArtifactPopupHost } from './popupHost'
import { useRequiresConsent } from './useRequiresConsent'

interface ArtifactPreviewProps {
  artifactId: string
  kind: ArtifactKind
  html: string
  title: string
  /** Per cent. */
  zoom?: number
  onHeight?: (height: number) => void
  /** The user lets the page run, which will need more room. */
  onAccept?: () => void
}

/**
 * A page that a model wrote, apart from everything of ours. What runs or loads something asks first; it then reaches the
 * public web.
 */
export function ArtifactPreview({
  artifactId,
  kind,
  html,
  title,
  zoom = 100,
  onHeight,
  onAccept,
}: ArtifactPreviewProps) {
  const { t } = useTranslation()
  const host = useArtifactPopupHost()
  const requiresConsent = useRequiresConsent(html) && kind === 'document'
  if (requiresConsent && host?.approvedInteractiveHtmlById.get(artifactId) !== html) {
    return (
      <HtmlArtifactConsentCard
        title={title}
        description={t('html_artifacts.consent.description')}
        actionLabel={t('html_artifacts.consent.action')}
        onAccept={() => {
          onAccept?.()
          host?.approveInteractiveHtml(artifactId, html)
        }}
      />
    )
  }
  const scale = zoom / 100
  return (
    <div data-ui="chat.html-artifact-view" className="size-full overflow-hidden bg-white">
      <div
        className="origin-top-left"
        style={{ width: `${100 / scale}%`, height: `${100 / scale}%`, transform: `scale(${scale})` }}
      >
        <GuestFrame
          html={requiresConsent ? html : withoutScripts(html)}
          hasNetwork={requiresConsent}
          title={title}
          onHeight={onHeight}
        />
      </div>
    </div>
  )
}

interface ConsentCardProps {
  title: string
  description: string
  actionLabel: string
  onAccept: () => void
}

function HtmlArtifactConsentCard({ title, description, actionLabel, onAccept }: ConsentCardProps) {
  const descriptionId = useId()
  return (
    <div className="flex justify-center p-4">
      <NormalTooltip content={description} delayDuration={300}>
        <button
          type="button"
          aria-label={actionLabel}
          aria-describedby={descriptionId}
          data-ui="chat.html-artifact-consent"
          className="flex w-full max-w-xl items-center gap-2.5 rounded-xl border bg-card p-3 text-start text-sm shadow-xs transition-colors hover:bg-accent"
          onClick={onAccept}
        >
          <FileCodeIcon size={18} aria-hidden className="shrink-0 text-icon" />
          <span className="truncate font-medium">{title}</span>
          <Badge variant="secondary">HTML</Badge>
          <span className="ml-auto flex shrink-0 items-center gap-1.5 text-muted-foreground">
            <ShieldAlertIcon size={16} aria-hidden className="text-warning" />
            {actionLabel}
          </span>
          <span id={descriptionId} className="sr-only">
            {description}
          </span>
        </button>
      </NormalTooltip>
    </div>
  )
}
