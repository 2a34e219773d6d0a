import { CopyIcon, DownloadIcon, ImagePlusIcon, type LucideIcon } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import { CommandContextMenu } from '@renderer/command'
import { Button, cn, ImageViewer, toast, Tooltip } from '@renderer/components/kit'
import { copyImage } from '@renderer/components/image-preview'
import { tellFailure } from '@renderer/services/tellFailure'

import { getPaintingFileUrl } from '../PaintingStrip'
import type { PaintingData, PaintingFile } from '../records/painting'
import { PaintingReveal } from './PaintingReveal'
import { PaintingSkeleton } from './PaintingSkeleton'

interface ArtboardProps {
  painting: PaintingData
  isGenerating: boolean
  /** Width by height of the picture that comes. */
  ratio: number
  /** Absent: the model changes no pictures. */
  onUseAsInput?: (file: PaintingFile) => void
}

/** The pictures of one painting, one of them large. */
export function Artboard({ painting, isGenerating, ratio, onUseAsInput }: ArtboardProps) {
  const { t } = useTranslation()
  const files = painting.files.filter(({ path }) => path)
  const newestId = files[0]?.id
  // A choice among the pictures holds until a newer one comes, which is what the person waited for.
  const [chosen, setChosen] = useState<{ id?: string; newestId?: string }>()
  const file = (chosen?.newestId === newestId && files.find(({ id }) => id === chosen?.id)) || files[0]
  const url = file && getPaintingFileUrl(file)
  const save = async () => {
    try {
      const content = await window.api.fs.read(file!.path!)
      if (await window.api.file.save(file!.name ?? 'image.png', content))
        toast.success(t('chat.topics.export.image_saved'))
    } catch (error) {
      tellFailure(error, 'common.save_failed')
    }
  }
  // A picture that was waited for comes out of the cells behind which it was made.
  const [wasGenerating, setWasGenerating] = useState(isGenerating)
  const [revealed, setRevealed] = useState<{ url: string; isCovered: boolean }>()
  if (wasGenerating !== isGenerating) {
    setWasGenerating(isGenerating)
    setRevealed(!isGenerating && url ? { url, isCovered: false } : undefined)
  }
  const reveal = revealed?.url === url ? revealed : undefined
  if (isGenerating) {
    return (
      <div
        role="status"
        aria-label={t('paintings.generating')}
        className="max-h-full max-w-full overflow-hidden rounded-xl"
        style={{
          aspectRatio: ratio,
          height: ratio > 1 ? undefined : '100%',
          width: ratio > 1 ? '100%' : undefined,
        }}
      >
        <PaintingSkeleton columns={24} rows={Math.max(6, Math.round(24 / ratio))} />
      </div>
    )
  }
  if (!file || !url) return null
  const items = files.map((other) => ({ id: other.id!, src: getPaintingFileUrl(other)! }))
  return (
    <div className="flex size-full min-h-0 items-center justify-center gap-3">
      <div className="relative flex h-full min-w-0 flex-col items-center justify-center">
        <CommandContextMenu
          location="webcontents.context"
          extraItems={[
            { type: 'item', id: 'copy', label: t('preview.copy.image'), onSelect: () => void copyImage(url) },
            { type: 'item', id: 'save', label: t('common.save'), onSelect: () => void save() },
          ]}
        >
          <ImageViewer
            key={url}
            src={url}
            alt={painting.prompt}
            preview={{ items }}
            className={cn(
              'max-h-full min-h-0 rounded-xl object-contain shadow-md',
              reveal ? !reveal.isCovered && 'opacity-0' : 'motion-safe:animate-in motion-safe:fade-in',
            )}
          />
        </CommandContextMenu>
        {reveal && (
          <PaintingReveal
            key={url}
            onCovered={() => setRevealed({ url, isCovered: true })}
            onDone={() => setRevealed(undefined)}
          />
        )}
      </div>
      <div className="flex max-h-full shrink-0 flex-col items-center gap-1">
        <ArtboardToolButton label={t('common.copy')} icon={CopyIcon} onClick={() => void copyImage(url)} />
        <ArtboardToolButton label={t('common.save')} icon={DownloadIcon} onClick={() => void save()} />
        {onUseAsInput && (
          <ArtboardToolButton
            label={t('paintings.use_as_input')}
            icon={ImagePlusIcon}
            onClick={() => onUseAsInput(file)}
          />
        )}
        {files.length > 1 && (
          <div className="scroll-fade flex min-h-0 flex-col gap-1 overflow-y-auto p-0.5 [scrollbar-width:none]">
            {files.map((other) => (
              <button
                key={other.id}
                type="button"
                aria-label={t('paintings.button.select.image')}
                aria-current={other === file}
                className={cn(
                  'size-9 shrink-0 overflow-hidden rounded-md border',
                  other === file && 'ring-2 ring-primary',
                )}
                onClick={() => setChosen({ id: other.id, newestId })}
              >
                <img src={getPaintingFileUrl(other)} alt="" className="size-full object-cover" />
              </button>
            ))}
          </div>
        )}
      </div>
    </div>
  )
}

interface ArtboardToolButtonProps {
  icon: LucideIcon
  label: string
  onClick: () => void
}

function ArtboardToolButton({ icon: Icon, label, onClick }: ArtboardToolButtonProps) {
  return (
    <Tooltip content={label} placement="right" delay={800}>
      <Button variant="ghost" size="icon" aria-label={label} onClick={onClick}>
        <Icon aria-hidden />
      </Button>
    </Tooltip>
  )
}
