import { CopyIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { createPopup, type PopupComponentProps } from '@renderer/components/kit'
import { imageInputToPreviewUrl, toStandaloneSvg } from '@renderer/services/images'

import { copyImage } from './copyImage'
import type { ImagePreviewAction } from './ImagePreviewContextMenu'
import { ImagePreviewDialog } from './ImagePreviewDialog'

interface ImagePreviewContainerProps extends PopupComponentProps<void> {
  src: string
}

function ImagePreviewContainer({ src, open, resolve }: ImagePreviewContainerProps) {
  const { t } = useTranslation()
  const copy: ImagePreviewAction = {
    id: 'copy-image',
    label: t('preview.copy.image'),
    icon: <CopyIcon aria-hidden />,
    onSelect: (item) => copyImage(item.src),
  }
  return (
    <ImagePreviewDialog
      open={open}
      items={[{ id: src, src }]}
      actions={[copy]}
      labels={{
        broken: t('file_preview.load_error.title'),
        close: t('preview.close'),
        dialogTitle: t('preview.label'),
        flipHorizontal: t('preview.flip_horizontal'),
        flipVertical: t('preview.flip_vertical'),
        next: t('preview.next'),
        previous: t('preview.previous'),
        reset: t('preview.reset'),
        rotateLeft: t('preview.rotate_left'),
        rotateRight: t('preview.rotate_right'),
        zoomIn: t('preview.zoom_in'),
        zoomOut: t('preview.zoom_out'),
      }}
      onOpenChange={(isOpen) => {
        if (isOpen) return
        if (src.startsWith('blob:')) URL.revokeObjectURL(src)
        resolve()
      }}
    />
  )
}

const ImagePreviewPopup = createPopup(ImagePreviewContainer)

/** Shows any picture over the whole window, to be looked at closely and copied. */
export const ImagePreviewService = {
  /** Ends when the picture is closed; fails when it can't be shown. */
  async show(input: string | SVGElement, { format }: { format?: 'svg' | 'png' } = {}): Promise<void> {
    const picture = input instanceof SVGElement && format === 'svg' ? toStandaloneSvg(input) : input
    await ImagePreviewPopup.show({ src: await imageInputToPreviewUrl(picture, { format }) })
  },
}
