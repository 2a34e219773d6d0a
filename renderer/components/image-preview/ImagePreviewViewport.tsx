import { type PointerEvent, useEffect, useEffectEvent, useRef, useState } from 'react'

import { cn } from '@renderer/components/kit'

import {
  type ImagePreviewAction,
  type ImagePreviewActionErrorHandler,
  ImagePreviewContextMenu,
} from './ImagePreviewContextMenu'
import { getItemKey, ImagePreviewImage, type ImagePreviewItem } from './ImagePreviewImage'
import { clampOffsets, EMPTY_SIZE, getGeometry, type Size } from './transform'
import type { ImageTransformControls } from './useImagePreviewTransform'

interface ImagePreviewViewportProps {
  item: ImagePreviewItem
  transformControls: ImageTransformControls
  /** What a right click offers. */
  actions?: readonly ImagePreviewAction[]
  context?: unknown
  onActionError?: ImagePreviewActionErrorHandler
  onLoad?: () => void
  onError?: () => void
  className?: string
  imageClassName?: string
}

/** An image in the middle of the room it has: dragged to move, zoomed by the wheel and the keys. */
export function ImagePreviewViewport({
  item,
  transformControls,
  actions,
  context,
  onActionError,
  onLoad,
  onError,
  className,
  imageClassName,
}: ImagePreviewViewportProps) {
  const { transform, update, reset, zoomIn, zoomOut } = transformControls
  const viewport = useRef<HTMLDivElement>(null)
  const [room, setRoom] = useState(EMPTY_SIZE)
  const [image, setImage] = useState<Size & { of: string }>({ ...EMPTY_SIZE, of: '' })
  const [grip, setGrip] = useState<{ x: number; y: number }>()

  const key = getItemKey(item)
  const size = image.of === key ? image : EMPTY_SIZE
  const geometry = getGeometry(size, room, transform)
  const shown = { ...transform, ...clampOffsets(transform, size, room) }
  const canMove = geometry.maxOffsetX > 0 || geometry.maxOffsetY > 0

  const shownKey = useRef(key)
  const showAfresh = useEffectEvent(reset)
  useEffect(() => {
    if (shownKey.current === key) return
    shownKey.current = key
    showAfresh()
  }, [key])

  const turnWheel = useEffectEvent((event: WheelEvent) => {
    event.preventDefault()
    // In proportion to the turn: a touch pad sends many small ones.
    update(({ zoom }) => ({ zoom: zoom * Math.exp(-event.deltaY / 400) }))
  })
  useEffect(() => {
    const element = viewport.current!
    const observer = new ResizeObserver(() =>
      setRoom({ width: element.clientWidth, height: element.clientHeight }),
    )
    observer.observe(element)
    // React's own listeners can't keep the page behind from scrolling.
    const turn = (event: WheelEvent) => turnWheel(event)
    element.addEventListener('wheel', turn, { passive: false })
    return () => {
      observer.disconnect()
      element.removeEventListener('wheel', turn)
    }
  }, [])

  const move = (x: number, y: number) =>
    update(clampOffsets({ ...transform, offsetX: x, offsetY: y }, size, room))
  const letGo = () => setGrip(undefined)
  const STEP = 40
  const keys: Record<string, () => void> = {
    '+': zoomIn,
    '=': zoomIn,
    '-': zoomOut,
    '0': reset,
    ...(canMove && {
      ArrowLeft: () => move(shown.offsetX + STEP, shown.offsetY),
      ArrowRight: () => move(shown.offsetX - STEP, shown.offsetY),
      ArrowUp: () => move(shown.offsetX, shown.offsetY + STEP),
      ArrowDown: () => move(shown.offsetX, shown.offsetY - STEP),
    }),
  }

  return (
    <ImagePreviewContextMenu actions={actions} item={item} context={context} onActionError={onActionError}>
      <div
        ref={viewport}
        data-ui="ui.image-preview-viewport"
        tabIndex={0}
        className={cn(
          'relative size-full touch-none overflow-hidden outline-none focus-visible:ring-2 focus-visible:ring-ring focus-visible:ring-inset',
          canMove && (grip ? 'cursor-grabbing' : 'cursor-grab'),
          className,
        )}
        onKeyDown={(event) => {
          const act = !event.ctrlKey && !event.metaKey && !event.altKey && keys[event.key]
          if (!act) return
          event.preventDefault()
          event.stopPropagation()
          act()
        }}
        onPointerDown={(event: PointerEvent) => {
          if (event.button !== 0 || !canMove) return
          event.currentTarget.setPointerCapture(event.pointerId)
          setGrip({ x: event.clientX - shown.offsetX, y: event.clientY - shown.offsetY })
        }}
        onPointerMove={(event: PointerEvent) => {
          if (grip) move(event.clientX - grip.x, event.clientY - grip.y)
        }}
        onPointerUp={letGo}
        onPointerCancel={letGo}
      >
        <div className="absolute inset-0 flex items-center justify-center">
          <ImagePreviewImage
            key={key}
            item={item}
            transform={shown}
            fitScale={geometry.fitScale}
            className={cn(
              'max-h-none max-w-none shrink-0',
              // Before it is measured it would be seen in its full size.
              size.width === 0 && 'invisible',
              !grip && 'transition-transform duration-150 motion-reduce:transition-none',
              imageClassName,
            )}
            onLoad={({ currentTarget }) => {
              setImage({ width: currentTarget.offsetWidth, height: currentTarget.offsetHeight, of: key })
              onLoad?.()
            }}
            onError={onError}
          />
        </div>
      </div>
    </ImagePreviewContextMenu>
  )
}
