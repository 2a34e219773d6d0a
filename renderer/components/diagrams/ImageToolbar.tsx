import {
  ArrowDownIcon,
  ArrowLeftIcon,
  ArrowRightIcon,
  ArrowUpIcon,
  type LucideIcon,
  MaximizeIcon,
  RotateCcwIcon,
  ZoomInIcon,
  ZoomOutIcon,
} from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { Button, cn, NormalTooltip } from '@renderer/components/kit'

import type { ImageTools } from './useImageTools'

const PAN = 20
const ZOOM = 0.1

interface ImageToolbarProps extends Pick<ImageTools, 'pan' | 'zoom' | 'dialog'> {
  className?: string
}

/** Moves and zooms a picture, from a corner of its frame. */
export function ImageToolbar({ pan, zoom, dialog, className }: ImageToolbarProps) {
  const { t } = useTranslation()
  const reset = () => {
    pan(0, 0, true)
    zoom(1, true)
  }
  const tools: (readonly [key: string, Icon: LucideIcon, act: () => void] | null)[] = [
    null,
    ['preview.pan_up', ArrowUpIcon, () => pan(0, -PAN)],
    ['preview.dialog', MaximizeIcon, () => void dialog()],
    ['preview.pan_left', ArrowLeftIcon, () => pan(-PAN, 0)],
    ['preview.reset', RotateCcwIcon, reset],
    ['preview.pan_right', ArrowRightIcon, () => pan(PAN, 0)],
    ['preview.zoom_out', ZoomOutIcon, () => zoom(-ZOOM)],
    ['preview.pan_down', ArrowDownIcon, () => pan(0, PAN)],
    ['preview.zoom_in', ZoomInIcon, () => zoom(ZOOM)],
  ]
  return (
    <div
      role="toolbar"
      aria-label={t('preview.label')}
      data-ui="ui.image-toolbar"
      className={cn(
        'absolute right-2 bottom-2 z-1 grid grid-cols-3 gap-0.5',
        // The picture is to be seen first.
        'opacity-0 transition-opacity group-focus-within:opacity-100 group-hover:opacity-100',
        className,
      )}
    >
      {tools.map((tool) => {
        if (!tool) return <span key="empty" />
        const [key, Icon, act] = tool
        return (
          <NormalTooltip key={key} content={t(key)}>
            <Button
              variant="outline"
              size="icon-sm"
              aria-label={t(key)}
              className="bg-card/80 shadow-none"
              onClick={act}
            >
              <Icon aria-hidden />
            </Button>
          </NormalTooltip>
        )
      })}
    </div>
  )
}
