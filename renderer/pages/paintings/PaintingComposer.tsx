import { type FileMetadata, imageExts } from '@shared/data/file'
import type { Model } from '@shared/data/model'
import { PlusIcon, XIcon } from 'lucide-react'
import { type ReactNode, type RefObject, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { PauseButton, SendMessageButton } from '@renderer/components/composer/surface/SendMessageButton'
import { useSendKey } from '@renderer/components/composer/sendKey'
import { Button, ImageViewer, useCaretAtEnd } from '@renderer/components/kit'
import { getFilesFromDropEvent } from '@renderer/services/files/droppedFiles'
import { tellSkipped } from '@renderer/services/files/tellSkipped'

import { getPaintingFileUrl } from './PaintingStrip'
import { presentPaintingGenerateError } from './generation/paintingErrors'
import {
  isPicture,
  keepPicture,
  type PaintingData,
  type PaintingFile,
  withoutDoubles,
} from './records/painting'

interface PaintingComposerProps {
  /** Where the description is written. */
  field: RefObject<HTMLTextAreaElement | null>
  painting: PaintingData
  model: Model | undefined
  couldAddImageFile: boolean
  canSend: boolean
  isGenerating: boolean
  onPaintingChange: (change: Partial<PaintingData>) => void
  onInputFilesChange: (files: readonly PaintingFile[]) => void
  onSend: () => void
  onStop: () => void
  /** The model and its parameters. */
  controls: ReactNode
}

/** What is to be painted, and the pictures that it starts from. */
export function PaintingComposer({
  field,
  painting,
  couldAddImageFile,
  canSend,
  isGenerating,
  onPaintingChange,
  onInputFilesChange,
  onSend,
  onStop,
  controls,
}: PaintingComposerProps) {
  const { t } = useTranslation()
  const isSendKey = useSendKey()
  useCaretAtEnd(field)
  const { inputFiles, prompt } = painting
  const addFiles = (files: readonly PaintingFile[]) =>
    files.length > 0 &&
    onInputFilesChange([...inputFiles, ...files.map(({ path, name }) => ({ path, name }))])
  const addImages = (files: readonly FileMetadata[]) => {
    const isImage = ({ ext }: FileMetadata) => imageExts.includes(ext.toLowerCase())
    addFiles(files.filter(isImage))
    tellSkipped(files.filter((file) => !isImage(file)).map(({ origin_name }) => origin_name))
  }
  const keepImages = (images: readonly File[]) =>
    Promise.all(images.map(keepPicture))
      .then((kept) => onInputFilesChange([...inputFiles, ...kept]))
      .catch(presentPaintingGenerateError)
  return (
    <div className="mx-auto w-full max-w-[800px] shrink-0 px-6 pb-5 max-sm:px-3">
      <div
        data-ui="paintings.composer"
        className="flex cursor-text flex-col rounded-2xl border border-input bg-field shadow-md transition-[border-color] focus-within:border-control"
        onClick={({ target, currentTarget }) => {
          // Lists that open from here stand elsewhere in the page, and their clicks come by as well.
          const isOwn = currentTarget.contains(target as Element)
          if (isOwn && !(target as Element).closest('button, img, textarea')) field.current?.focus()
        }}
        onDragOver={(event) => couldAddImageFile && event.preventDefault()}
        onDrop={(event) => {
          if (!couldAddImageFile || event.dataTransfer.files.length === 0) return
          event.preventDefault()
          // A picture of a page lies nowhere, so it comes as from the clipboard.
          const images = Array.from(event.dataTransfer.files).filter(isPicture)
          void getFilesFromDropEvent(event.nativeEvent).then((files) =>
            files.length > 0 ? addImages(files) : keepImages(images),
          )
        }}
      >
        {couldAddImageFile && <PaintingImageGallery files={inputFiles} onChange={onInputFilesChange} />}
        <textarea
          ref={field}
          autoFocus
          dir="auto"
          rows={1}
          value={prompt}
          aria-label={t('paintings.prompt_placeholder')}
          placeholder={t('paintings.prompt_placeholder')}
          className="field-sizing-content max-h-[min(14rem,40vh)] min-h-11 resize-none bg-transparent px-4 pt-3 pb-1 text-base outline-none placeholder:text-muted-foreground"
          onChange={(event) => onPaintingChange({ prompt: event.target.value })}
          onPaste={(event) => {
            const images = Array.from(event.clipboardData.files).filter(isPicture)
            if (!couldAddImageFile || images.length === 0) return
            event.preventDefault()
            void keepImages(images)
          }}
          onKeyDown={(event) => {
            if (!isSendKey(event.nativeEvent)) return
            event.preventDefault()
            if (!event.repeat) onSend()
          }}
        />
        <div className="flex items-center gap-1 p-2">
          {couldAddImageFile && (
            <PaintingImageAddButton
              onAdd={(files) => {
                addFiles(files)
                // What to do with them is said next.
                field.current?.focus()
              }}
            />
          )}
          <div className="flex min-w-0 flex-1 items-center gap-1">{controls}</div>
          {isGenerating ? (
            <PauseButton onPause={onStop} />
          ) : (
            // Pressed all the same, it says what is missing.
            <SendMessageButton disabled={!canSend} onDisabledClick={onSend} sendMessage={onSend} />
          )}
        </div>
      </div>
    </div>
  )
}

function PaintingImageAddButton({ onAdd }: { onAdd: (files: readonly PaintingFile[]) => void }) {
  const { t } = useTranslation()
  const [isOpen, setIsOpen] = useState(false)
  const choose = async () => {
    setIsOpen(true)
    try {
      const extensions = imageExts.map((ext) => ext.slice(1))
      const files = await window.api.file.select({
        properties: ['openFile', 'multiSelections'],
        filters: [{ name: 'Images', extensions }],
      })
      onAdd(files ?? [])
    } finally {
      setIsOpen(false)
    }
  }
  return (
    <Button
      data-ui="paintings.painting-image-add-button"
      variant="ghost"
      size="icon"
      className="size-8 rounded-full"
      aria-label={t('paintings.add_image')}
      title={t('paintings.add_image')}
      disabled={isOpen}
      onClick={() => void choose()}
    >
      <PlusIcon aria-hidden />
    </Button>
  )
}

interface PaintingImageGalleryProps {
  files: readonly PaintingFile[]
  onChange: (files: readonly PaintingFile[]) => void
}

function PaintingImageGallery({ files, onChange }: PaintingImageGalleryProps) {
  const { t } = useTranslation()
  const shown = withoutDoubles(files).filter(({ path }) => path)
  if (shown.length === 0) return null
  const items = shown.map((file) => ({ id: file.path!, src: getPaintingFileUrl(file)! }))
  return (
    <div data-ui="paintings.painting-image-gallery" className="flex gap-1.5 overflow-x-auto px-3 pt-3">
      {shown.map((file) => (
        <div key={file.path} className="group relative size-14 shrink-0 overflow-hidden rounded-lg border">
          <ImageViewer
            src={getPaintingFileUrl(file)!}
            alt={file.name}
            draggable={false}
            preview={{ items }}
            className="size-full object-cover"
          />
          <button
            type="button"
            data-ui="paintings.painting-image-gallery.action.stop"
            aria-label={t('common.delete')}
            title={t('common.delete')}
            className="absolute top-0.5 right-0.5 rounded-full bg-overlay p-0.5 text-white opacity-0 group-focus-within:opacity-100 group-hover:opacity-100"
            onClick={() => onChange(files.filter(({ path }) => path !== file.path))}
          >
            <XIcon aria-hidden className="size-3" />
          </button>
        </div>
      ))}
    </div>
  )
}
