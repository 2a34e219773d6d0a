import { Avatar as Primitive } from 'radix-ui'
import { Children, type ComponentProps, isValidElement, type ReactNode } from 'react'

import { toLoadableAddress } from '@renderer/services/fileAddress'

import { cn } from '../classes'
import { mergeUiProps } from '../uiProps'

/** React key with the URL of the image, so that a new image doesn't keep the loading state of the previous one. */
function keyOfImage(children: ReactNode): string {
  for (const child of Children.toArray(children)) {
    if (!isValidElement<{ src?: string }>(child) || child.type !== AvatarImage) continue
    if (child.props.src) return child.props.src
  }
  return '__no-avatar-image__'
}

interface AvatarProps extends ComponentProps<typeof Primitive.Root> {
  size?: 'sm' | 'default' | 'lg'
}

export function Avatar({ size = 'default', className, children, ...rest }: AvatarProps) {
  return (
    <Primitive.Root
      key={keyOfImage(children)}
      data-slot="avatar"
      data-size={size}
      className={cn(
        'group/avatar relative flex size-8 shrink-0 overflow-hidden rounded-full select-none',
        'data-[size=lg]:size-10 data-[size=sm]:size-6',
        className,
      )}
      {...mergeUiProps(rest, 'part:avatar')}
    >
      {children}
    </Primitive.Root>
  )
}

/** The image of an avatar; `file:` URLs work, too. */
export function AvatarImage({ src, className, ...rest }: ComponentProps<typeof Primitive.Image>) {
  return (
    <Primitive.Image
      data-slot="avatar-image"
      src={src && toLoadableAddress(src)}
      className={cn('aspect-square size-full object-cover', className)}
      {...mergeUiProps(rest, 'part:avatar-image')}
    />
  )
}

export function AvatarFallback({ className, ...rest }: ComponentProps<typeof Primitive.Fallback>) {
  return (
    <Primitive.Fallback
      data-slot="avatar-fallback"
      className={cn(
        'flex size-full items-center justify-center rounded-full bg-secondary text-sm text-secondary-foreground',
        'group-data-[size=sm]/avatar:text-xs',
        className,
      )}
      {...mergeUiProps(rest, 'part:avatar-fallback')}
    />
  )
}
