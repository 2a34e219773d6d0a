import type { ComponentProps } from 'react'

import { cn, Tooltip } from '@renderer/components/kit'

const sizes = { sm: 'size-7 [&_svg]:size-4', md: 'size-8 [&_svg]:size-4.5' }
const tones = {
  ghost: 'text-icon hover:bg-accent hover:text-foreground',
  primary: 'text-icon hover:bg-accent data-[active=true]:bg-accent data-[active=true]:text-primary',
  star: 'text-icon hover:bg-accent data-[active=true]:text-warning',
  destructive: 'text-icon hover:bg-accent hover:text-destructive',
}

interface IconButtonProps extends ComponentProps<'button'> {
  size?: keyof typeof sizes
  tone?: keyof typeof tones
  active?: boolean
  /** Absent: the accessible label. */
  tooltip?: string
  tooltipSide?: 'top' | 'bottom' | 'left' | 'right'
}

/** A small button that says by its picture what it does, and in words when pointed at. */
export function IconButton({
  size = 'sm',
  tone = 'ghost',
  active = false,
  tooltip,
  tooltipSide = 'top',
  type = 'button',
  className,
  ...rest
}: IconButtonProps) {
  const button = (
    <button
      data-ui="translate.icon-button"
      type={type}
      data-active={active}
      className={cn(
        'inline-flex shrink-0 items-center justify-center rounded-md transition-colors',
        'disabled:cursor-not-allowed disabled:opacity-50',
        sizes[size],
        tones[tone],
        className,
      )}
      {...rest}
    />
  )
  const words = tooltip ?? rest['aria-label']
  if (!words) return button
  return (
    <Tooltip content={words} placement={tooltipSide} sideOffset={4} delay={300}>
      {button}
    </Tooltip>
  )
}
