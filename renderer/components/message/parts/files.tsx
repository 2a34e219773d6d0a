import { type DataPart, type FilePart, filePartToMetadata } from '@shared/data/message'
import { FileIcon, FilmIcon } from 'lucide-react'
import type { ReactNode } from 'react'

import { cn, ImageViewer } from '@renderer/components/kit'
import { useOptionalMessageListActions } from '@renderer/components/message-list'

import type { PartViewProps } from './types'
import { useRunAction } from './useRunAction'

/** What a page can show by itself. Files on the disk are opened by the system, and nothing is fetched unasked. */
export const getShownImageUrl = ({ url }: FilePart): string | undefined =>
  /^(?:data:image\/|blob:)/i.test(url) ? url : undefined

interface ImageBlockProps {
  images: readonly string[]
  /** They are still being made. */
  isPending?: boolean
  isSingle?: boolean
}

export function ImageBlock({ images, isPending = false, isSingle = false }: ImageBlockProps) {
  if (isPending) {
    return <div data-ui="chat.image-block" className="size-50 animate-pulse rounded-lg bg-muted" />
  }
  if (images.length === 0) return null
  const items = images.map((src, position) => ({ id: `${position}:${src}`, src }))
  return (
    <div data-ui="chat.image-block" className="flex flex-wrap gap-2.5">
      {items.map(({ id, src }) => (
        <ImageViewer
          key={id}
          src={src}
          preview={{ items }}
          className={cn(
            'rounded-lg',
            isSingle ? 'max-h-[min(500px,50vh)] max-w-[min(500px,100%)]' : 'size-70 object-cover',
          )}
        />
      ))}
    </div>
  )
}

export function FileBlock({ part }: PartViewProps<FilePart>) {
  const actions = useOptionalMessageListActions()
  const run = useRunAction()
  const file = filePartToMetadata(part)
  const open = actions?.previewFile ?? actions?.openFile
  return (
    <FileLine
      icon={<FileIcon size={16} aria-hidden />}
      name={file?.origin_name || part.filename || part.mediaType}
      onOpen={file && open && (() => run(() => open(file)))}
    />
  )
}

export function VideoBlock({ part: { data } }: PartViewProps<DataPart<'video'>>) {
  const { openPath, openExternalUrl } = useOptionalMessageListActions() ?? {}
  const run = useRunAction()
  const { url = '', filePath = '', videoPath = filePath } = data
  const open = videoPath ? openPath : openExternalUrl
  return (
    <FileLine
      icon={<FilmIcon size={16} aria-hidden />}
      name={(filePath || videoPath || url).split(/[\\/]/).at(-1)!}
      onOpen={open && (() => run(() => open(videoPath || url)))}
    />
  )
}

function FileLine({ icon, name, onOpen }: { icon: ReactNode; name: string; onOpen?: () => void }) {
  const look = 'flex h-8 max-w-full items-center self-start gap-2 rounded-lg border px-2.5 text-sm'
  const content = (
    <>
      <span className="text-icon">{icon}</span>
      <span className="truncate">{name}</span>
    </>
  )
  return onOpen ? (
    <button
      type="button"
      data-ui="chat.message-file"
      title={name}
      className={cn(look, 'hover:bg-accent')}
      onClick={onOpen}
    >
      {content}
    </button>
  ) : (
    <span data-ui="chat.message-file" title={name} className={look}>
      {content}
    </span>
  )
}
