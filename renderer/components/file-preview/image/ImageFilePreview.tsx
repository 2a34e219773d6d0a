import {
  FlipHorizontal2Icon,
  FlipVertical2Icon,
  RefreshCwIcon,
  RotateCcwSquareIcon,
  RotateCwSquareIcon,
  ZoomInIcon,
  ZoomOutIcon,
} from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import {
  ImagePreviewViewport,
  type ImageTransformControls,
  useImagePreviewTransform,
} from '@renderer/components/image-preview'
import { cn } from '@renderer/components/kit'
import { loggerService } from '@renderer/services/LoggerService'

import { LoadError } from '../FilePreviewPluginRenderer'
import { FilePreviewLayout, PreviewLoading } from '../layout'
import { toSafeFileUrl } from '../paths'
import type { FilePreviewPluginProps } from '../plugins'
import { FilePreviewToolbar, FilePreviewToolbarButton } from '../toolbar'

const logger = loggerService.withContext('ImageFilePreview')

export default function ImageFilePreview({ filePath, fileName, refreshKey }: FilePreviewPluginProps) {
  const [status, setStatus] = useState<'loading' | 'ready' | 'error'>('loading')
  const transformControls = useImagePreviewTransform()
  if (status === 'error') {
    return (
      <FilePreviewLayout.Frame>
        <FilePreviewLayout.Content>
          <LoadError name="ui.image-file-preview.alert" />
        </FilePreviewLayout.Content>
      </FilePreviewLayout.Frame>
    )
  }
  const src = toSafeFileUrl(filePath, refreshKey)
  return (
    <FilePreviewLayout.Frame>
      <ImageFilePreviewToolbar disabled={status !== 'ready'} transformControls={transformControls} />
      <FilePreviewLayout.Content className="relative overflow-hidden">
        <ImagePreviewViewport
          item={{ id: `${filePath}:${refreshKey}`, src, alt: fileName, title: fileName }}
          transformControls={transformControls}
          imageClassName={cn(status === 'loading' && 'opacity-0')}
          onLoad={() => setStatus('ready')}
          onError={() => {
            const message = `Failed to load image preview: ${filePath}`
            logger.error(message, new Error(message))
            setStatus('error')
          }}
        />
        {status === 'loading' && (
          <div className="pointer-events-none absolute inset-0 flex">
            <PreviewLoading name="ui.image-file-preview.status" />
          </div>
        )}
      </FilePreviewLayout.Content>
    </FilePreviewLayout.Frame>
  )
}

interface ImageFilePreviewToolbarProps {
  disabled: boolean
  transformControls: ImageTransformControls
}

export function ImageFilePreviewToolbar({
  disabled,
  transformControls: controls,
}: ImageFilePreviewToolbarProps) {
  const { t } = useTranslation()
  const { transform, canZoomIn, canZoomOut } = controls
  return (
    <FilePreviewToolbar aria-label={t('preview.label')}>
      <FilePreviewToolbarButton
        label={t('preview.zoom_out')}
        disabled={disabled || !canZoomOut}
        onClick={controls.zoomOut}
      >
        <ZoomOutIcon aria-hidden />
      </FilePreviewToolbarButton>
      <FilePreviewToolbarButton
        label={t('preview.zoom_in')}
        disabled={disabled || !canZoomIn}
        onClick={controls.zoomIn}
      >
        <ZoomInIcon aria-hidden />
      </FilePreviewToolbarButton>
      <FilePreviewToolbarButton
        label={t('preview.rotate_left')}
        disabled={disabled}
        onClick={controls.rotateLeft}
      >
        <RotateCcwSquareIcon aria-hidden />
      </FilePreviewToolbarButton>
      <FilePreviewToolbarButton
        label={t('preview.rotate_right')}
        disabled={disabled}
        onClick={controls.rotateRight}
      >
        <RotateCwSquareIcon aria-hidden />
      </FilePreviewToolbarButton>
      <FilePreviewToolbarButton
        label={t('preview.flip_horizontal')}
        disabled={disabled}
        pressed={transform.flipX}
        onClick={controls.flipHorizontal}
      >
        <FlipHorizontal2Icon aria-hidden />
      </FilePreviewToolbarButton>
      <FilePreviewToolbarButton
        label={t('preview.flip_vertical')}
        disabled={disabled}
        pressed={transform.flipY}
        onClick={controls.flipVertical}
      >
        <FlipVertical2Icon aria-hidden />
      </FilePreviewToolbarButton>
      <FilePreviewToolbarButton label={t('preview.reset')} disabled={disabled} onClick={controls.reset}>
        <RefreshCwIcon aria-hidden />
      </FilePreviewToolbarButton>
    </FilePreviewToolbar>
  )
}
