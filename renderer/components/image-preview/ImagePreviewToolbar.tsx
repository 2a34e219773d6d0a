import {
  FlipHorizontal2Icon,
  FlipVertical2Icon,
  type LucideIcon,
  RefreshCwIcon,
  RotateCcwSquareIcon,
  RotateCwSquareIcon,
  ZoomInIcon,
  ZoomOutIcon,
} from 'lucide-react'
import type { ReactNode } from 'react'

import { Button, cn, NormalTooltip } from '@renderer/components/kit'

import {
  type ImagePreviewAction,
  type ImagePreviewActionErrorHandler,
  runAction,
} from './ImagePreviewContextMenu'
import type { ImagePreviewItem } from './ImagePreviewImage'
import type { ImageTransformControls } from './useImagePreviewTransform'

export interface ImagePreviewLabels {
  /** In the place of a picture that can't be shown. */
  broken: string
  close: string
  dialogTitle: string
  flipHorizontal: string
  flipVertical: string
  next: string
  previous: string
  reset: string
  rotateLeft: string
  rotateRight: string
  zoomIn: string
  zoomOut: string
}

interface ImagePreviewToolbarProps {
  item: ImagePreviewItem
  labels: ImagePreviewLabels
  transformControls: ImageTransformControls
  /** Further buttons, after those of the image itself. */
  actions?: readonly ImagePreviewAction[]
  context?: unknown
  onActionError?: ImagePreviewActionErrorHandler
  className?: string
}

export function ImagePreviewToolbar({
  item,
  labels,
  transformControls: controls,
  actions = [],
  context,
  onActionError,
  className,
}: ImagePreviewToolbarProps) {
  const { flipX, flipY } = controls.transform
  const tools: [label: string, icon: LucideIcon, onClick: () => void, state?: ToolState][] = [
    [labels.zoomOut, ZoomOutIcon, controls.zoomOut, { disabled: !controls.canZoomOut }],
    [labels.zoomIn, ZoomInIcon, controls.zoomIn, { disabled: !controls.canZoomIn }],
    [labels.rotateLeft, RotateCcwSquareIcon, controls.rotateLeft],
    [labels.rotateRight, RotateCwSquareIcon, controls.rotateRight],
    [labels.flipHorizontal, FlipHorizontal2Icon, controls.flipHorizontal, { pressed: flipX }],
    [labels.flipVertical, FlipVertical2Icon, controls.flipVertical, { pressed: flipY }],
    [labels.reset, RefreshCwIcon, controls.reset],
  ]
  return (
    <div
      role="toolbar"
      data-ui="ui.image-preview-toolbar"
      className={cn('flex items-center gap-1 rounded-xl border bg-card p-1 shadow-lg', className)}
      onClick={(event) => event.stopPropagation()}
    >
      {tools.map(([label, Icon, onClick, state]) => (
        <Tool key={label} label={label} icon={<Icon aria-hidden />} onClick={onClick} {...state} />
      ))}
      {actions.map((action) => (
        <Tool
          key={action.id}
          label={action.label}
          icon={action.icon}
          disabled={action.disabled}
          onClick={() => runAction(action, item, context, onActionError)}
        />
      ))}
    </div>
  )
}

interface ToolState {
  disabled?: boolean
  pressed?: boolean
}

interface ToolProps extends ToolState {
  label: string
  icon: ReactNode
  onClick: () => void
}

function Tool({ label, icon, disabled, pressed, onClick }: ToolProps) {
  return (
    <NormalTooltip content={label}>
      <Button
        variant="ghost"
        size="icon"
        aria-label={label}
        aria-pressed={pressed}
        disabled={disabled}
        className={cn(pressed && 'bg-accent')}
        onClick={onClick}
      >
        {icon}
      </Button>
    </NormalTooltip>
  )
}
