import { clamp } from '@shared/utils/clamp'
import { ChevronLeftIcon, ChevronRightIcon, MinusIcon, PlusIcon, XIcon } from 'lucide-react'
import { Dialog as Primitive } from 'radix-ui'
import { type ComponentProps, type PointerEvent, useState, type WheelEvent } from 'react'
import { useTranslation } from 'react-i18next'

import { formatPercent } from '@renderer/i18n/formats'

import { Button } from '../button/Button'
import { cn } from '../classes'
import { returnKeyboard } from '../keyboardPlace'
import { layers, LayerScope, useDialogPortalContainer, useLayer } from '../layers'
import { mergeUiProps, UiDataSlot } from '../uiProps'

interface PreviewItem {
  id: string
  src: string
  /** Default: the `alt` of the clicked image. */
  alt?: string
}

interface ImageViewerProps extends Omit<ComponentProps<'img'>, 'src' | 'alt'> {
  src: string
  alt?: string
  /** The images to step through in full size; absent: this one alone; false: no full size. */
  preview?: { items: readonly PreviewItem[] } | false
}

/** An image that opens in full size when clicked. */
export function ImageViewer({
  src,
  alt = '',
  draggable = true,
  preview,
  className,
  onClick,
  onKeyDown,
  ...rest
}: ImageViewerProps) {
  const { t } = useTranslation()
  const [isOpen, setIsOpen] = useState(false)
  const canOpen = preview !== false
  const items = preview ? preview.items : [{ id: src, src }]
  const image = (
    <img
      src={src}
      alt={alt}
      draggable={draggable}
      className={cn('max-w-full', className)}
      {...mergeUiProps(rest, 'ui.image-viewer')}
      {...(canOpen && {
        role: 'button',
        tabIndex: 0,
        'aria-label': alt || t('preview.dialog'),
        'aria-haspopup': 'dialog',
      })}
      onClick={(event) => {
        onClick?.(event)
        if (canOpen && !event.defaultPrevented) setIsOpen(true)
      }}
      onKeyDown={(event) => {
        onKeyDown?.(event)
        if (!canOpen || (event.key !== 'Enter' && event.key !== ' ')) return
        event.preventDefault()
        setIsOpen(true)
      }}
    />
  )
  if (!canOpen) return image
  return (
    <>
      {image}
      <Primitive.Root open={isOpen} onOpenChange={setIsOpen}>
        <Preview
          items={items}
          start={Math.max(
            0,
            items.findIndex((item) => item.src === src),
          )}
          alt={alt}
        />
      </Primitive.Root>
    </>
  )
}

const SCALES = [0.25, 0.5, 0.75, 1, 1.5, 2, 3, 4, 6, 8]

interface View {
  scale: number
  x: number
  y: number
}
const fitted: View = { scale: 1, x: 0, y: 0 }

function Preview({ items, start, alt }: { items: readonly PreviewItem[]; start: number; alt: string }) {
  const container = useDialogPortalContainer()
  const level = useLayer(layers.imagePreview)
  return (
    <Primitive.Portal container={container ?? undefined}>
      <Primitive.Overlay
        className="overlay-motion window-no-drag fixed inset-0 bg-black/80"
        style={{ zIndex: level }}
      />
      <Primitive.Content
        data-ui="ui.image-viewer.preview"
        aria-describedby={undefined}
        className="dark overlay-motion window-no-drag fixed inset-0 flex items-center justify-center overflow-hidden text-foreground outline-none"
        style={{ zIndex: level }}
        // Radix returns the focus only to a trigger of its own.
        onCloseAutoFocus={returnKeyboard}
      >
        <LayerScope level={level}>
          <Stage items={items} start={start} alt={alt} />
        </LayerScope>
      </Primitive.Content>
    </Primitive.Portal>
  )
}

/** Image, zoom and buttons of the preview. Mounted at each opening, so that it starts with the clicked image. */
function Stage({ items, start, alt }: { items: readonly PreviewItem[]; start: number; alt: string }) {
  const { t } = useTranslation()
  const [index, setIndex] = useState(start)
  const [view, setView] = useState(fitted)
  const [grip, setGrip] = useState<{ x: number; y: number } | null>(null)
  const item = items[index] ?? items[0]
  if (!item) return null
  const name = item.alt ?? alt

  const step = (by: number) => {
    const next = index + by
    if (next < 0 || next >= items.length) return
    setIndex(next)
    setView(fitted)
  }
  const zoomTo = (findScale: (before: number) => number | undefined) =>
    setView((before) => {
      const scale = findScale(before.scale)
      if (scale === undefined) return before
      return scale <= 1 ? { ...fitted, scale } : { ...before, scale }
    })
  const zoom = (way: 1 | -1) =>
    zoomTo((before) =>
      way > 0 ? SCALES.find((scale) => scale > before) : SCALES.findLast((scale) => scale < before),
    )
  const keys: Record<string, () => void> = {
    ArrowLeft: () => step(-1),
    ArrowRight: () => step(1),
    '+': () => zoom(1),
    '-': () => zoom(-1),
    '0': () => setView(fitted),
  }

  const drag = {
    onPointerDown: (event: PointerEvent) => {
      event.currentTarget.setPointerCapture(event.pointerId)
      setGrip({ x: event.clientX - view.x, y: event.clientY - view.y })
    },
    onPointerMove: (event: PointerEvent) => {
      if (grip) setView({ ...view, x: event.clientX - grip.x, y: event.clientY - grip.y })
    },
    onPointerUp: () => setGrip(null),
    onPointerCancel: () => setGrip(null),
  }
  const button = { type: 'button', variant: 'ghost', size: 'icon' } as const

  return (
    <div
      className="flex size-full items-center justify-center"
      onKeyDown={(event) => keys[event.key]?.()}
      // Zooms in proportion to the wheel movement, because touchpads send many small events.
      onWheel={({ deltaY }: WheelEvent) =>
        zoomTo((before) => clamp(before * Math.exp(-deltaY / 400), SCALES[0]!, SCALES.at(-1)!))
      }
    >
      <Primitive.Title className="sr-only">{name || t('preview.label')}</Primitive.Title>
      <Primitive.Close tabIndex={-1} aria-hidden className="absolute inset-0 cursor-default" />
      <img
        src={item.src}
        alt={name}
        draggable={false}
        className={cn(
          'relative max-h-[calc(100dvh-7rem)] max-w-[calc(100vw-8rem)] touch-none rounded-md select-none',
          grip ? 'cursor-grabbing' : 'cursor-grab transition-transform duration-150',
        )}
        style={{ transform: `translate(${view.x}px, ${view.y}px) scale(${view.scale})` }}
        {...drag}
      />
      {items.length > 1 && (
        <>
          <Button
            {...button}
            aria-label={t('preview.previous')}
            disabled={index === 0}
            className="absolute left-3 bg-card/70"
            onClick={() => step(-1)}
          >
            <ChevronLeftIcon aria-hidden />
          </Button>
          <Button
            {...button}
            aria-label={t('preview.next')}
            disabled={index === items.length - 1}
            className="absolute right-3 bg-card/70"
            onClick={() => step(1)}
          >
            <ChevronRightIcon aria-hidden />
          </Button>
        </>
      )}
      <div className="absolute bottom-3 flex items-center gap-1 rounded-xl border bg-card/90 p-1 text-sm shadow-lg">
        <Button {...button} aria-label={t('preview.zoom_out')} onClick={() => zoom(-1)}>
          <MinusIcon aria-hidden />
        </Button>
        <Button
          type="button"
          variant="ghost"
          title={t('preview.reset')}
          className="w-14 px-0 font-normal tabular-nums"
          onClick={() => setView(fitted)}
        >
          {formatPercent(view.scale)}
        </Button>
        <Button {...button} aria-label={t('preview.zoom_in')} onClick={() => zoom(1)}>
          <PlusIcon aria-hidden />
        </Button>
        {items.length > 1 && (
          <span className="border-l px-3 text-muted-foreground tabular-nums">
            {index + 1} / {items.length}
          </span>
        )}
      </div>
      <Primitive.Close asChild>
        <UiDataSlot>
          <Button {...button} aria-label={t('common.close')} className="absolute top-3 right-3 bg-card/70">
            <XIcon aria-hidden />
          </Button>
        </UiDataSlot>
      </Primitive.Close>
    </div>
  )
}
