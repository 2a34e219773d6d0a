import { ChevronLeftIcon, ChevronRightIcon, ImageOffIcon } from 'lucide-react'
import { useState } from 'react'

import { Button, Dialog, DialogContent, DialogTitle, EmptyState, layers } from '@renderer/components/kit'

import type { ImagePreviewAction, ImagePreviewActionErrorHandler } from './ImagePreviewContextMenu'
import { getItemKey, type ImagePreviewItem } from './ImagePreviewImage'
import { type ImagePreviewLabels, ImagePreviewToolbar } from './ImagePreviewToolbar'
import { ImagePreviewViewport } from './ImagePreviewViewport'
import { useImagePreviewTransform } from './useImagePreviewTransform'

interface ImagePreviewDialogProps {
  items: readonly ImagePreviewItem[]
  labels: ImagePreviewLabels
  actions?: readonly ImagePreviewAction[]
  onActionError?: ImagePreviewActionErrorHandler
  open: boolean
  onOpenChange: (isOpen: boolean) => void
}

/** Images over the whole window, one at a time. */
export function ImagePreviewDialog({ open, onOpenChange, labels, ...stage }: ImagePreviewDialogProps) {
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent
        aria-describedby={undefined}
        layer={layers.imagePreview}
        motion="fade-scale"
        className="flex h-full max-w-none flex-col gap-3 p-3"
      >
        <DialogTitle className="sr-only">{labels.dialogTitle}</DialogTitle>
        <Stage labels={labels} {...stage} />
      </DialogContent>
    </Dialog>
  )
}

/** Mounted with each opening, so that it begins with the first image as it fits. */
function Stage({
  items,
  labels,
  actions,
  onActionError,
}: Omit<ImagePreviewDialogProps, 'open' | 'onOpenChange'>) {
  const [index, setIndex] = useState(0)
  const [brokenKey, setBrokenKey] = useState<string>()
  const transformControls = useImagePreviewTransform()
  const item = items[index] ?? items[0]
  if (!item) return null
  const isBroken = brokenKey === getItemKey(item)
  const shared = { item, actions, onActionError, transformControls }
  return (
    <>
      {isBroken ? (
        <div role="alert" className="flex min-h-0 flex-1">
          <EmptyState icon={ImageOffIcon} title={labels.broken} className="m-auto" />
        </div>
      ) : (
        <ImagePreviewViewport
          {...shared}
          className="min-h-0 flex-1 rounded-lg"
          onError={() => setBrokenKey(getItemKey(item))}
        />
      )}
      <div className="flex items-center justify-center gap-2">
        {items.length > 1 && (
          <Button
            variant="ghost"
            size="icon"
            aria-label={labels.previous}
            disabled={index === 0}
            onClick={() => setIndex(index - 1)}
          >
            <ChevronLeftIcon aria-hidden />
          </Button>
        )}
        {!isBroken && <ImagePreviewToolbar {...shared} labels={labels} />}
        {items.length > 1 && (
          <Button
            variant="ghost"
            size="icon"
            aria-label={labels.next}
            disabled={index === items.length - 1}
            onClick={() => setIndex(index + 1)}
          >
            <ChevronRightIcon aria-hidden />
          </Button>
        )}
      </div>
    </>
  )
}
