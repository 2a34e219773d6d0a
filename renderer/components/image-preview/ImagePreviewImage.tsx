import type { ComponentProps } from 'react'

import { cn, mergeUiProps } from '@renderer/components/kit'

import type { ImageTransform } from './transform'

export interface ImagePreviewItem {
  id: string
  src: string
  alt?: string
  title?: string
}

/** A new one means another image. */
export const getItemKey = ({ id, src }: ImagePreviewItem) => `${id}\0${src}`

interface ImagePreviewImageProps extends Omit<ComponentProps<'img'>, 'src' | 'alt'> {
  item: ImagePreviewItem
  transform: ImageTransform
  fitScale?: number
}

export function ImagePreviewImage({
  item,
  transform,
  fitScale = 1,
  className,
  style,
  ...rest
}: ImagePreviewImageProps) {
  const { offsetX, offsetY, rotation, zoom, flipX, flipY } = transform
  const scale = fitScale * zoom
  return (
    <img
      {...mergeUiProps(rest, 'ui.image-preview')}
      src={item.src}
      alt={item.alt ?? item.title ?? ''}
      draggable={false}
      // Black on nothing is meant for white paper.
      className={cn('max-h-full max-w-full object-contain select-none dark:bg-white', className)}
      style={{
        transformOrigin: 'center',
        transform: [
          `translate(${offsetX}px, ${offsetY}px)`,
          `rotate(${rotation}deg)`,
          `scale(${scale})`,
          `scaleX(${flipX ? -1 : 1})`,
          `scaleY(${flipY ? -1 : 1})`,
        ].join(' '),
        ...style,
      }}
    />
  )
}
