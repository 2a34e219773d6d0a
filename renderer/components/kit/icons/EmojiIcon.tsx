import { cn } from '../classes'

interface EmojiIconProps {
  emoji: string
  size?: number
  fontSize?: number
  /** Fills its parent. */
  fluid?: boolean
  className?: string
}

/** An emoji on a blurred background in its own colours. */
export function EmojiIcon({ emoji, size = 26, fontSize = 15, fluid = false, className }: EmojiIconProps) {
  return (
    <div
      data-ui="ui.emoji-icon"
      // Hidden from screen readers, which would read "glowing star" before each name.
      aria-hidden
      className={cn(
        'relative flex shrink-0 items-center justify-center overflow-hidden rounded-full',
        fluid ? 'size-full' : 'mr-[3px]',
        className,
      )}
      style={{ fontSize, ...(!fluid && { width: size, height: size }) }}
    >
      <span
        // Rendered by CSS, so that page search, screen readers and copied text contain the emoji only once.
        data-emoji={emoji || '⭐️'}
        className="absolute inset-0 flex scale-150 items-center justify-center text-[200%] opacity-40 blur-[5px] before:content-[attr(data-emoji)]"
      />
      <span className="relative leading-none">{emoji}</span>
    </div>
  )
}
