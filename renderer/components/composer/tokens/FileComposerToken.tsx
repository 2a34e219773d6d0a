import { fileUrlToPath } from '@shared/data/file'
import { isRecord } from '@shared/utils/isRecord'
import { type ReactNode, useState } from 'react'

import { cn, HoverCard, HoverCardContent, HoverCardTrigger } from '@renderer/components/kit'
import { formatFileSize } from '@renderer/i18n/formats'

import { useLoaded } from '../../file-preview/useLoaded'
import {
  ActiveComposerToken,
  type ComposerTokenChipProps,
  TokenPathTooltipContent,
  TokenTooltip,
} from './chips'
import { type FileDescription, getFileTokenPresentation } from './fileTokenPresentation'

/** The file behind a token of a sent message. */
export interface ReadOnlyFilePreview {
  url: string
  mediaType: string
  composerFileKind?: string
}

interface FileComposerTokenProps extends ComposerTokenChipProps {
  readOnlyFilePreview?: ReadOnlyFilePreview
  /** In the card of a pasted text. */
  secondaryAction?: ReactNode
  /** Shows the file of a sent message. */
  onOpen?: () => void
}

/** A file in a text: images show themselves, long pasted texts their beginning. */
export function FileComposerToken({
  readOnlyFilePreview,
  secondaryAction,
  onOpen,
  ...props
}: FileComposerTokenProps) {
  const { token, readOnly = false } = props
  const payload = isRecord(token.payload) ? token.payload : {}
  const file = payload as FileDescription & { size?: number; composerFileKind?: string; origin_name?: string }
  const shown = getFileTokenPresentation(file, token.label, readOnlyFilePreview?.url)
  const { icon: Icon } = shown
  const fallbackIcon = <Icon aria-hidden className={cn('size-[1.05em]', shown.iconClassName)} />
  const chip = (
    <ActiveComposerToken
      {...props}
      colorClassName="text-foreground"
      maxWidthClassName={props.maxWidthClassName ?? 'max-w-[18.6em]'}
      className={cn(
        'h-[1.65em] items-center rounded-md border bg-card px-1.5 align-middle text-[0.92em]',
        props.selected && 'border-primary no-underline ring-1 ring-primary',
        onOpen && 'cursor-pointer hover:border-input',
        props.className,
      )}
      icon={<FileTokenImageIcon previewUrl={shown.previewUrl} fallbackIcon={fallbackIcon} />}
      interactionProps={{
        title: undefined,
        ...(readOnly && { tabIndex: 0, 'aria-label': token.label }),
        ...(onOpen && {
          role: 'button',
          onClick: onOpen,
          onKeyDown: (event) => {
            if (event.key === 'Enter') onOpen()
          },
        }),
      }}
    />
  )
  if ((file.composerFileKind ?? readOnlyFilePreview?.composerFileKind) === 'pasted-text') {
    return (
      <HoverCard openDelay={200} closeDelay={100}>
        <HoverCardTrigger asChild>
          {/* The chip itself would not pass on what opens the card. */}
          <span className="inline-block">{chip}</span>
        </HoverCardTrigger>
        <HoverCardContent className="p-0">
          <PastedTextTokenPreviewCard
            file={file}
            readOnlyFilePreview={readOnlyFilePreview}
            secondaryAction={secondaryAction}
          />
        </HoverCardContent>
      </HoverCard>
    )
  }
  const size = typeof file.size === 'number' ? formatFileSize(file.size) : undefined
  return (
    <TokenTooltip content={<TokenPathTooltipContent path={file.path ?? token.label} size={size} />}>
      {chip}
    </TokenTooltip>
  )
}

function FileTokenImageIcon({ previewUrl, fallbackIcon }: { previewUrl?: string; fallbackIcon: ReactNode }) {
  const [failedUrl, setFailedUrl] = useState<string>()
  if (!previewUrl || previewUrl === failedUrl) return fallbackIcon
  return (
    <img
      src={previewUrl}
      alt=""
      aria-hidden
      draggable={false}
      data-file-token-icon-thumbnail
      data-ui="chat.file-token-image-icon"
      className="size-[18px] max-w-none -translate-y-[0.12em] rounded-sm object-cover"
      onError={() => setFailedUrl(previewUrl)}
    />
  )
}

/** Nobody reads more of it in a small card. */
const PREVIEW_LENGTH = 4000

interface PreviewCardProps {
  file: FileDescription
  readOnlyFilePreview?: ReadOnlyFilePreview
  secondaryAction?: ReactNode
}

function PastedTextTokenPreviewCard({ file, readOnlyFilePreview, secondaryAction }: PreviewCardProps) {
  const url = readOnlyFilePreview?.url
  const path = file.path ?? (url?.startsWith('file:') ? fileUrlToPath(url) : undefined)
  const read = useLoaded(path ?? '', async () => (path ? window.api.fs.readText(path) : ''))
  return (
    <div data-ui="chat.pasted-text-token-preview" className="w-80">
      <div
        data-file-token-text-scrollbar
        className="max-h-44 min-h-24 overflow-y-auto p-3 text-xs wrap-anywhere whitespace-pre-wrap"
      >
        {read.status === 'ready' && read.value.slice(0, PREVIEW_LENGTH)}
      </div>
      {secondaryAction && (
        <div data-file-token-actions className="flex justify-end border-t px-2 py-1">
          {secondaryAction}
        </div>
      )}
    </div>
  )
}
