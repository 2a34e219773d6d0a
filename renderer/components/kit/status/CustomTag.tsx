import { XIcon } from 'lucide-react'
import type { ComponentProps, CSSProperties, ReactNode } from 'react'
import { useTranslation } from 'react-i18next'

import { cn } from '../classes'
import { Tooltip } from '../tooltip/Tooltip'
import { mergeUiProps } from '../uiProps'

export interface CustomTagProps extends Omit<ComponentProps<'span'>, 'color'> {
  icon?: ReactNode
  /** Hex colour with six digits, such as "#1677ff". */
  color: string
  /** Font size in pixels; padding and icon scale with it. */
  size?: number
  tooltip?: ReactNode
  closable?: boolean
  onClose?: () => void
  disabled?: boolean
  /** Grey, whatever its colour. */
  inactive?: boolean
}

/** Inline style for a coloured tag. The text gets a shade of the colour that is readable on every background. */
export const getTagStyle = (color: string, size: number, roomAtEnd = 0.8): CSSProperties => ({
  color: `light-dark(oklch(from ${color} min(l, 0.48) c h), oklch(from ${color} max(l, 0.78) c h))`,
  backgroundColor: `${color}20`,
  fontSize: size,
  padding: `${size / 3}px ${size * roomAtEnd}px ${size / 3}px ${size * 0.8}px`,
})

/** A small coloured pill. */
export function CustomTag({
  icon,
  color,
  size = 12,
  tooltip,
  closable = false,
  onClose,
  onClick,
  onContextMenu,
  disabled = false,
  inactive = false,
  className,
  style,
  children,
  'aria-pressed': pressed,
  ...rest
}: CustomTagProps) {
  const { t } = useTranslation()
  const shade = inactive ? '#aaaaaa' : color
  const canPress = Boolean(onClick) && !disabled
  // The whole tag handles clicks; a button inside it makes it usable by keyboard, too.
  const Label = canPress ? 'button' : 'span'
  const tag = (
    <span
      aria-disabled={disabled || undefined}
      {...mergeUiProps(rest, 'ui.custom-tag')}
      onClick={disabled ? undefined : onClick}
      onContextMenu={disabled ? undefined : onContextMenu}
      className={cn(
        'relative inline-flex shrink-0 items-center rounded-full leading-none whitespace-nowrap',
        canPress && 'cursor-pointer transition-opacity hover:opacity-80',
        disabled && 'cursor-not-allowed',
        className,
      )}
      style={{
        ...getTagStyle(shade, size, closable ? 1.8 : 0.8),
        ...style,
      }}
    >
      <Label
        {...(canPress && { type: 'button', 'aria-pressed': pressed })}
        className="inline-flex items-center gap-1"
      >
        {icon}
        {children}
      </Label>
      {closable && (
        <button
          type="button"
          aria-label={t('common.close')}
          className="absolute flex aspect-square items-center justify-center rounded-full hover:bg-[#da8a8a] hover:text-white"
          style={{ insetBlock: size * 0.2, right: size * 0.2 }}
          onClick={(event) => {
            event.stopPropagation()
            onClose?.()
          }}
        >
          <XIcon size={size * 0.8} aria-hidden />
        </button>
      )}
    </span>
  )
  return tooltip ? (
    <Tooltip content={tooltip} delay={300}>
      {tag}
    </Tooltip>
  ) : (
    tag
  )
}
