import { type CSSProperties, memo } from 'react'

import { cn } from '../classes'

interface EmojiAvatarProps {
  /** The emoji. */
  children: string
  size?: number
  fontSize?: number
  onClick?: () => void
  className?: string
  style?: CSSProperties
}

export const EmojiAvatar = memo(function EmojiAvatar({
  children,
  size = 31,
  fontSize = size / 2,
  onClick,
  className,
  style,
}: EmojiAvatarProps) {
  const look = {
    'data-ui': 'ui.emoji-avatar',
    className: cn(
      'flex shrink-0 cursor-pointer items-center justify-center rounded-[20%] border-[0.5px] bg-muted leading-none transition-opacity hover:opacity-80',
      className,
    ),
    style: { width: size, height: size, fontSize, ...style },
  }
  if (!onClick) return <div {...look}>{children}</div>
  return (
    <button type="button" onClick={onClick} {...look}>
      {children}
    </button>
  )
})
