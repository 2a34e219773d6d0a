import { type AbsoluteFilePath, type FileMetadata, toFileUrl } from '@shared/data/file'
import { type DataPart, type FilePart, filePartToMetadata } from '@shared/data/message'
import { ExternalLinkIcon, EyeIcon, PaperclipIcon } from 'lucide-react'
import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'

import { cn, IconButton, ImageViewer, popup } from '@renderer/components/kit'
import { useMessageParts, useOptionalMessageListActions } from '@renderer/components/message-list'
import { formatFileSize } from '@renderer/i18n/formats'
import { toLoadableAddress } from '@renderer/services/fileAddress'
import { loggerService } from '@renderer/services/LoggerService'

import { getFilesShownAsTokens } from '../question/composerMessage'
import type { PartViewProps, ShownMessage } from './types'
import { useRunAction } from './useRunAction'

const logger = loggerService.withContext('MessageFiles')

/** What a page can show by itself: nothing is fetched from the web unasked. */
export const getShownImageUrl = ({ url }: FilePart): string | undefined =>
  /^(?:data:image\/|blob:|file:)/i.test(url) ? toLoadableAddress(url) : undefined

interface ImageBlockProps {
  images: readonly string[]
  /** Those of the files, where they are known. */
  names?: readonly (string | undefined)[]
  /** They are still being made. */
  isPending?: boolean
  isSingle?: boolean
}

export function ImageBlock({ images, names = [], isPending = false, isSingle = false }: ImageBlockProps) {
  if (isPending) {
    return <div data-ui="chat.image-block" className="size-50 animate-pulse rounded-lg bg-muted" />
  }
  if (images.length === 0) return null
  const items = images.map((src, position) => ({ id: `${position}:${src}`, src, alt: names[position] ?? '' }))
  // One picture makes a bubble as wide as it is shown, not as it could be.
  return (
    <div data-ui="chat.image-block" className={cn('flex flex-wrap gap-2.5', isSingle && 'max-w-[500px]')}>
      {items.map(({ id, src, alt }) => (
        <ImageViewer
          key={id}
          src={src}
          alt={alt}
          preview={{ items }}
          className={cn(
            'rounded-lg',
            isSingle ? 'max-h-[min(500px,50vh)] max-w-full' : 'size-70 object-cover',
          )}
        />
      ))}
    </div>
  )
}

export function FileBlock({ part, message }: PartViewProps<FilePart>) {
  const isShownInText = useFilesShownAsTokens(message).has(part)
  return isShownInText ? null : <MessageAttachments file={filePartToMetadata(part)} />
}

const NO_FILES: ReadonlySet<FilePart> = new Set()

/** The files of a question for which a chip stands in its text. */
export function useFilesShownAsTokens({
  id,
  role,
}: Pick<ShownMessage, 'id' | 'role'>): ReadonlySet<FilePart> {
  const parts = useMessageParts(id)
  return useMemo(() => (role === 'user' ? getFilesShownAsTokens(parts) : NO_FILES), [role, parts])
}

/** The card of a file in a message. */
export function MessageAttachments({ file }: { file?: FileMetadata }) {
  const { t } = useTranslation()
  const { previewFile, openFile } = useOptionalMessageListActions() ?? {}
  const run = useRunAction()
  if (!file) return null
  const shownName = file.origin_name || file.name || file.path
  const kind = (file.ext.replace('.', '') || file.type).toUpperCase()
  const preview = previewFile && (() => run(() => previewFile(file)))
  const open = async () => {
    try {
      await openFile?.(file)
    } catch (error) {
      logger.warn('An attached file could not be opened', error as Error)
      void popup.error({ title: t('files.preview.error'), okCancel: false })
    }
  }
  return (
    <div
      data-ui="chat.message-attachments"
      className="flex w-full max-w-sm items-center gap-2 self-start rounded-xl border bg-card py-1.5 ps-3 pe-1.5 text-sm text-card-foreground"
    >
      <PaperclipIcon size={16} aria-hidden className="shrink-0 text-icon" />
      <button
        type="button"
        title={shownName}
        aria-label={shownName}
        className="min-w-0 flex-1 text-start"
        onClick={preview}
      >
        <span className="block truncate">{shownName}</span>
        <span className="block text-xs text-muted-foreground">
          {/* Messages don't keep the size of a file. */}
          {file.size ? `${formatFileSize(file.size)} · ${kind}` : kind}
        </span>
      </button>
      <IconButton label={t('common.preview')} disabled={!preview} onClick={preview}>
        <EyeIcon aria-hidden />
      </IconButton>
      <IconButton label={t('files.open')} disabled={!openFile} onClick={() => void open()}>
        <ExternalLinkIcon aria-hidden />
      </IconButton>
    </div>
  )
}

/** A film from the disk. Those of the web are not played: nobody has asked for them. */
export function VideoBlock({ part: { data } }: PartViewProps<DataPart<'video'>>) {
  const { t } = useTranslation()
  const { url, filePath, videoPath = filePath, startTime = 0 } = data
  if (!url && !filePath) return null
  return (
    <div
      data-ui="chat.message-video"
      className="flex aspect-video w-full max-w-2xl items-center justify-center overflow-hidden rounded-xl bg-black text-sm text-white"
    >
      {videoPath ? (
        <video
          controls
          preload="metadata"
          src={toLoadableAddress(toFileUrl(videoPath as AbsoluteFilePath))}
          className="size-full"
          onLoadedMetadata={({ currentTarget }) => {
            currentTarget.currentTime = Math.floor(startTime)
          }}
        />
      ) : (
        <span data-ui="chat.render-video">{t('message.video.error.unsupported_type')}</span>
      )}
    </div>
  )
}
